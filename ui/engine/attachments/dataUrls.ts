/** The type between "data:" and the first ";" or ",", in lower case. */
export function mediaDataUrlMime(dataUrl: string): string {
  return (
    dataUrl
      .slice(0, 200)
      .match(/^data:([^;,]*)/)?.[1]
      ?.toLowerCase() ?? ""
  )
}

export function dataUrlPayload(dataUrl: string): string {
  const comma = dataUrl.indexOf(",")
  return comma < 0 ? "" : dataUrl.slice(comma + 1)
}

export function base64ByteLength(base64: string): number {
  return Math.floor((base64.length * 3) / 4)
}
