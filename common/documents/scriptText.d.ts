/** A script that runs inside a document, as its code. */
declare module "*?script" {
  const code: string
  export default code
}
