/** How the keys of some providers begin. The first that fits counts. */
const beginnings: readonly (readonly [start: string, provider: string])[] = [
  ["sk-ant-", "anthropic"],
  ["sk-or-", "openrouter"],
  ["sk-proj-", "openai"],
  ["AIza", "google"],
  ["xai-", "xai"],
  ["gsk_", "groq"],
  ["pplx-", "perplexity"],
  ["csk-", "cerebras"],
  ["fw_", "fireworks"],
]

/** The provider that a pasted key belongs to, so that it is not sent to another one by mistake. */
export function providerOfKey(key: string): string | undefined {
  return beginnings.find(([start]) => key.trim().startsWith(start))?.[1]
}
