/** One file that the user chose in the system's dialog. */
export interface PickedFile {
  readonly path: string
  readonly name: string
  /** 0 when the file cannot be read: it still attaches. */
  readonly bytes: number
  readonly isImage: boolean
  readonly isMedia: boolean
}
