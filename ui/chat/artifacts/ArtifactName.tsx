interface ArtifactNameProps {
  readonly title: string
  /** The title with the version behind it, where there are several. */
  readonly name: string | undefined
}

/** Where there is little room the title is cut, and the version can still be read. Stands in an `.artifact-name`. */
export function ArtifactName({ title, name = title }: ArtifactNameProps) {
  return (
    <>
      <bdi className="cut">{title}</bdi>
      {name.slice(title.length)}
    </>
  )
}
