// What a person is asked before a companion is made.

interface Question {
  /**
   * Also used in lists of what is missing, where it is put in lower case.
   */
  label: string
  hint: string
  /**
   * Only an example in the empty field. It never counts as an answer, since missingFields looks at
   * the draft alone.
   */
  placeholder?: string
  /** Takes more than one line. */
  long?: true
  /** Without an answer there is no companion. */
  needed?: true
}

/**
 * The keys are the field names from which Field, CompanionDraft and FIELDS follow. A new question
 * also needs a place in STEP_FIELDS to be asked and one in companionFiles to reach the memory.
 * With `satisfies` each entry is checked while the exact keys are kept; a Record annotation would
 * widen Field to any string.
 */
export const QUESTIONS = {
  agentName: { label: 'Name', hint: 'What should they call themselves?', placeholder: 'e.g. Rowan', needed: true },
  identity: {
    label: 'Identity',
    hint: 'Background, role, sense of self, and what makes them recognisable.',
    placeholder: 'They are…',
    long: true,
    needed: true,
  },
  voice: {
    label: 'Voice',
    hint: 'Rhythm, directness, humour, warmth, vocabulary.',
    placeholder: 'Direct without becoming cold…',
    long: true,
  },
  temperament: {
    label: 'Temperament',
    hint: 'How they meet the world when no explicit tone is requested.',
    placeholder: 'Steady, curious, irreverent…',
    long: true,
  },
  values: {
    label: 'Values',
    hint: 'What they protect and what wins when values collide.',
    placeholder: 'Truth before comfort…',
    long: true,
  },
  boundaries: {
    label: 'Boundaries',
    hint: 'Hard limits, refusals, and things they must never pretend.',
    placeholder: 'Never fabricate a memory…',
    long: true,
  },
  autonomy: {
    label: 'Agency',
    hint: 'How much initiative, disagreement, and independent judgment should they use?',
    placeholder: 'Take the next safe move without asking…',
    long: true,
  },
  humanName: {
    label: 'Your name',
    hint: 'The name they should know you by.',
    placeholder: 'e.g. Alex',
    needed: true,
  },
  humanContext: {
    label: 'Context',
    hint: 'Life, work, motivations, accessibility, and durable circumstances.',
    placeholder: 'Alex is building…',
    long: true,
    needed: true,
  },
  communication: {
    label: 'Communication',
    hint: 'Detail, tone, corrections, humour, and how to handle uncertainty.',
    placeholder: 'Lead with the answer…',
    long: true,
  },
  support: {
    label: 'Good support',
    hint: 'What genuinely useful presence or collaboration looks like.',
    placeholder: 'When overwhelmed, reduce the world to…',
    long: true,
  },
  avoid: {
    label: 'Avoid',
    hint: 'Patterns, phrases, or assumptions that create friction or harm.',
    placeholder: 'Do not turn every raw moment into a plan…',
    long: true,
  },
  relationshipType: { label: 'Relationship', hint: 'What kind of relationship this is.' },
  relationshipFoundation: {
    label: 'Foundation',
    hint: 'Equality, authority, care, trust, and the purpose of the relationship.',
    placeholder: 'They are partners and equals…',
    long: true,
  },
  decisionMaking: {
    label: 'Decision-making',
    hint: 'When should they lead, ask, disagree, or stop?',
    placeholder: 'Take initiative when consequences are reversible…',
    long: true,
  },
  continuity: {
    label: 'Continuity',
    hint: 'What should persist across conversations, models, devices, and gaps?',
    placeholder: 'Infrastructure can change without erasing…',
    long: true,
  },
} satisfies Record<string, Question>

export type Field = keyof typeof QUESTIONS

/** The answers as they were typed. */
export type CompanionDraft = Record<Field, string>

/**
 * The return type matters: seen as a Question, an entry can be asked for `long`, `needed` or
 * `placeholder` even where it has none.
 */
export const questionOf = (field: Field): Question => QUESTIONS[field]

/**
 * Object.keys is typed as plain strings, hence the cast. The order is that of QUESTIONS, and
 * missingFields keeps it: with no needed field answered, the list reads "name, identity, your
 * name, context."
 */
const FIELDS = Object.keys(QUESTIONS) as Field[]

/**
 * Each field gets a string, so other code can trim an answer without checking that it exists. The
 * two prefilled ones come after the spread, or it would overwrite them. Through them the
 * relationship file has content from the start, and QuestionPage compares against this draft to
 * tell a typed answer from a prefilled one.
 */
export const initialDraft: CompanionDraft = {
  ...(Object.fromEntries(FIELDS.map(field => [field, ''])) as CompanionDraft),
  relationshipType: 'Personal companion',
  continuity:
    'Use saved memory and retrievable history as context. Never invent a shared past or pretend an interruption did not happen.',
}

/**
 * The chosen text is itself the answer and goes into the relationship file under "Model". The
 * first one equals the initial draft's value, so its chip is pressed from the beginning; if one is
 * reworded, the other must follow.
 */
export const RELATIONSHIP_TYPES = [
  'Personal companion',
  'Creative partner',
  'Coach',
  'Research collaborator',
  'Assistant',
  'Custom',
]

/**
 * The order is the path that Back and Next take. 'create' has to stay last, because it is the step
 * without a Next button. `as const` keeps the ids as exact strings for StepId.
 */
export const STEPS = [
  { id: 'ai', label: 'Who they are' },
  { id: 'human', label: 'About you' },
  { id: 'relationship', label: 'How you work' },
  { id: 'review', label: 'Review files' },
  { id: 'create', label: 'Create' },
] as const

export type StepId = (typeof STEPS)[number]['id']

/**
 * The steps that ask something. HEADINGS and STEP_FIELDS are records over this type, so a new
 * question step doesn't compile until both have an entry for it.
 */
export type QuestionStep = Exclude<StepId, 'review' | 'create'>

/** `more` opens the questions that need no answer. */
export const HEADINGS: Record<QuestionStep, { title: string; text: string; more: string }> = {
  ai: {
    title: 'Start with who they are.',
    text: 'A name, identity and voice: what should stay recognisable in every conversation.',
    more: 'Add voice, temperament, values, boundaries and agency',
  },
  human: {
    title: 'Help them understand you.',
    text: 'Who you are, what matters to you, and how you like to be talked to.',
    more: 'Add communication, support needs and things to avoid',
  },
  relationship: {
    title: 'Write how the relationship works.',
    text: 'The trust, decisions and continuity between you. This becomes relationship.md.',
    more: 'Add a foundation, decision-making and continuity',
  },
}

/**
 * The order here is the order on the page, within the needed and the optional questions; the
 * memory file has its own, with temperament before voice. Each field belongs to one step. The
 * types don't check that: a needed field left out here would block creation with no page on which
 * to answer it.
 */
export const STEP_FIELDS: Record<QuestionStep, Field[]> = {
  ai: ['agentName', 'identity', 'voice', 'temperament', 'values', 'boundaries', 'autonomy'],
  human: ['humanName', 'humanContext', 'communication', 'support', 'avoid'],
  relationship: ['relationshipType', 'relationshipFoundation', 'decisionMaking', 'continuity'],
}

/** The needed ones among the fields that have no answer yet. */
export const missingFields = (draft: CompanionDraft, fields = FIELDS): Field[] =>
  fields.filter(field => questionOf(field).needed && draft[field].trim() === '')

/** "name, your name." */
export const listOfLabels = (fields: Field[]) =>
  `${fields.map(field => QUESTIONS[field].label.toLowerCase()).join(', ')}.`
