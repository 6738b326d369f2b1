/** The models that take over when the chosen one is down: always one of another vendor. */
export function failoverModelsFor(slug: string): readonly string[] {
  return [slug.toLowerCase().startsWith("anthropic/") ? "openai/gpt-5.5" : "anthropic/claude-sonnet-4.6"]
}
