/** Ready-made words for whoever reviews the memory updates of a companion. */
export const COMPANION_REVIEW_GUIDANCE = `This agent is a long-term companion to one person. When you review its memory updates, follow these rules:
- Keep what matters to the relationship: the person's feelings, what they shared, important dates, people, pets, routines and preferences.
- Preserve the agent's own identity, voice and boundaries; change persona files only with care and a clear cause.
- Record emotional context as short dated notes (for example "12 May: nervous about the new job"), not as transcripts.
- Correct outdated facts where they stand instead of adding contradictions.
- Never store secrets, passwords or anything the person asked to forget.`
