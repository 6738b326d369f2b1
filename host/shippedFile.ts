/** The address of a file that is shipped beside the host, from the sources and from the build alike. */
export const shippedFile = (name: string): URL => new URL(name, import.meta.url)
