declare module "*.py?raw" {
  const code: string
  export default code
}
