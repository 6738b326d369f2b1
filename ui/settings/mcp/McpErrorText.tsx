import { classifyMcpError } from "./serverTexts.ts"

export function McpErrorText({ message }: { message: string }) {
  const headline = classifyMcpError(message)
  if (!headline) return message
  return (
    <>
      {headline}
      <small className="raw">{message}</small>
    </>
  )
}
