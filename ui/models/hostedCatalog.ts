import type { EffortLevel, ModelInfo } from "../../common/records/models.ts"

/**
 * Models reachable through the server by their routing slug. Lookups come here last, so that a model named by a chat,
 * a tool or a sub-agent still has a name, a price and a context size while the live list is missing.
 */
export const hostedCatalog: readonly ModelInfo[] = [
  row("anthropic/claude-opus-4.6", "Anthropic", "Claude Opus 4.6", 1000, 3, 5, 25, ["low", "medium", "high", "max"]),
  row("anthropic/claude-opus-4.1", "Anthropic", "Claude Opus 4.1", 200, 3, 15, 75),
  row("anthropic/claude-sonnet-4.5", "Anthropic", "Claude Sonnet 4.5", 1000, 2, 3, 15),
  row("anthropic/claude-3.5-haiku", "Anthropic", "Claude 3.5 Haiku", 200, 2, 0.8, 4),
  row("openai/gpt-5.1", "OpenAI", "GPT-5.1", 400, 2, 1.25, 10, ["none", "low", "medium", "high"]),
  row("openai/gpt-5", "OpenAI", "GPT-5", 400, 2, 1.25, 10, ["minimal", "low", "medium", "high"]),
  row("openai/o3", "OpenAI", "o3", 200, 2, 2, 8),
  row("openai/o4-mini", "OpenAI", "o4 Mini", 200, 2, 1.1, 4.4),
  row("openai/gpt-4o", "OpenAI", "GPT-4o", 128, 2, 2.5, 10),
  row("openai/gpt-4.1", "OpenAI", "GPT-4.1", 1048, 2, 2, 8),
  row("openai/gpt-oss-120b", "OpenAI", "gpt-oss-120b", 131, 1, 0.04, 0.18, ["low", "medium", "high"]),
  row("google/gemini-3.5-flash", "Google", "Gemini 3.5 Flash", 1049, 2, 1.5, 9, ["minimal", "low", "medium", "high"]),
  row("google/gemini-2.5-pro", "Google", "Gemini 2.5 Pro", 1049, 2, 1.25, 10),
  row("google/gemini-2.5-flash", "Google", "Gemini 2.5 Flash", 1049, 2, 0.3, 2.5),
  row("google/gemma-4-31b-it", "Google", "Gemma 4 31B", 262, 1, 0.12, 0.36),
  row("x-ai/grok-4.3", "xAI", "Grok 4.3", 1000, 2, 1.25, 2.5, ["none", "low", "medium", "high"]),
  row("x-ai/grok-4.20", "xAI", "Grok 4.20", 2000, 2, 1.25, 2.5),
  row("deepseek/deepseek-v3.2", "DeepSeek", "DeepSeek V3.2", 131, 1, 0.23, 0.34),
  row("deepseek/deepseek-r1-0528", "DeepSeek", "R1 0528", 164, 2, 0.5, 2.15),
  row("deepseek/deepseek-chat-v3.1", "DeepSeek", "DeepSeek V3.1", 164, 1, 0.21, 0.79),
  row("deepseek/deepseek-v4-pro", "DeepSeek", "DeepSeek V4 Pro", 1049, 1, 0.44, 0.87, ["high", "xhigh"]),
  row("moonshotai/kimi-k2-thinking", "MoonshotAI", "Kimi K2 Thinking", 262, 2, 0.6, 2.5),
  row("moonshotai/kimi-k2.6", "MoonshotAI", "Kimi K2.6", 262, 2, 0.68, 3.41),
  row("qwen/qwen3-max", "Qwen", "Qwen3 Max", 262, 2, 0.78, 3.9),
  row("qwen/qwen3-coder", "Qwen", "Qwen3 Coder 480B A35B", 1049, 1, 0.22, 1.8),
  row("qwen/qwen3-235b-a22b-thinking-2507", "Qwen", "Qwen3 235B A22B Thinking 2507", 262, 1, 0.1, 0.1),
  row("qwen/qwen3.7-max", "Qwen", "Qwen3.7 Max", 1000, 2, 1.25, 3.75),
  row("z-ai/glm-5", "Z-AI", "GLM 5", 203, 1, 0.6, 1.92),
  row("z-ai/glm-4.7", "Z-AI", "GLM 4.7", 203, 1, 0.4, 1.75),
  row("mistralai/mistral-large-2512", "Mistral", "Mistral Large 3 2512", 262, 1, 0.5, 1.5),
  row("mistralai/mistral-medium-3.1", "Mistral", "Mistral Medium 3.1", 131, 1, 0.4, 2),
  row("mistralai/codestral-2508", "Mistral", "Codestral 2508", 256, 1, 0.3, 0.9),
  row("mistralai/devstral-2512", "Mistral", "Devstral 2 2512", 262, 1, 0.4, 2),
  row("meta-llama/llama-4-maverick", "Meta", "Llama 4 Maverick", 1049, 1, 0.15, 0.6),
  row("meta-llama/llama-3.1-8b-instruct", "Meta", "Llama 3.1 8B Instruct", 131, 1, 0.02, 0.03),
  row("minimax/minimax-m2.5", "MiniMax", "MiniMax M2.5", 205, 1, 0.15, 1.15, ["low", "medium", "high"]),
  row("perplexity/sonar-pro", "Perplexity", "Sonar Pro", 200, 2, 3, 15),
  row("perplexity/sonar-reasoning-pro", "Perplexity", "Sonar Reasoning Pro", 128, 2, 2, 8),
  row("cohere/command-a", "Cohere", "Command A", 256, 2, 2.5, 10),
  row("microsoft/phi-4", "Microsoft", "Phi 4", 16, 1, 0.07, 0.14),
  row("amazon/nova-pro-v1", "Amazon", "Nova Pro 1.0", 300, 2, 0.8, 3.2),
  row("nvidia/nemotron-3-super-120b-a12b", "NVIDIA", "Nemotron 3 Super", 1000, 1, 0.09, 0.45, ["low", "medium"]),
  row("nousresearch/hermes-4-405b", "Nous", "Hermes 4 405B", 131, 2, 1, 3),
]

function row(
  id: string,
  provider: string,
  name: string,
  contextK: number,
  tier: ModelInfo["tier"],
  inUsd: number,
  outUsd: number,
  effort: readonly EffortLevel[] = [],
): ModelInfo {
  return { id, provider, name, orSlug: id, contextK, tier, inUsd, outUsd, effort }
}
