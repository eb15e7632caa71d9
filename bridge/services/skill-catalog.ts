/** Letta's public collection of skills on GitHub. */
export const CATALOG = { owner: 'letta-ai', repo: 'skills', ref: 'main' }
