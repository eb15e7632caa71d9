/** 1M, 1.5M, 272k: a count of tokens in few characters. */
export const formatTokens = (tokens: number) =>
  tokens >= 1_000_000 ? `${tokens / 1_000_000}M` : `${Math.round(tokens / 1000)}k`
