// What is known of the providers' models: what they said in their lists, and what their refusals have taught. It is kept,
// so that nobody needs to be asked before a turn, and nobody has to refuse twice.
import type { StateFile } from '../../system/state-file.ts'

export interface ModelFacts {
  name: string
  label?: string | undefined
  /** In tokens; absent when nobody has told it. */
  window?: number | undefined
  longestAnswer?: number | undefined
  /** "none" only where reasoning can be switched off. */
  efforts: string[]
  /** Absent: worth a try. */
  tools?: boolean | undefined
  pictures?: boolean | undefined
  /** False: the next question has its server load it. */
  isLoaded?: boolean | undefined
  /** Dollars for a million written tokens. */
  price?: number | undefined
}

/** The programs that serve models on a person's own computer, and can be asked how they run them. */
export type ServerKind = 'ollama' | 'lmstudio' | 'llama-cpp'

export interface Listing {
  /** Where the list was found. */
  address: string
  server?: ServerKind | undefined
  models: ModelFacts[]
}

export interface Lessons {
  window?: number | undefined
  tools?: false
  /** It takes no more in one request. */
  mostTools?: number
  /** It can't read every rule that a tool has for its arguments. */
  plainTools?: true
  pictures?: false
  /** Some providers take five in one request, and some servers one. */
  mostPictures?: number
  /** The marks of those that were too large for it, or couldn't be read. */
  refusedPictures?: string[]
  /** Its answers begin with thoughts of which only the end is marked. */
  thinksFirst?: boolean
  api?: 'openai-completions' | 'openai-responses'
  /** Fields of a request that the server doesn't take. */
  without?: string[]
}

interface Page {
  /** Tells apart the servers that have had this name. */
  of: string
  listing?: Listing
  lessons: Record<string, Lessons & { at: number }>
}

export type FactsFile = StateFile<Record<string, Page>>

/** For a model of which nobody says how much it takes. */
export const ASSUMED_WINDOW = 128_000

/** Servers are updated and set anew; finding that out costs one refused request a day. */
const LESSON_KEPT_MS = 24 * 60 * 60 * 1_000

/** The facts of one provider. */
export class KnownModels {
  private readonly file: FactsFile
  private readonly name: string
  private readonly page: Page

  constructor(file: FactsFile, name: string, of: string) {
    this.file = file
    this.name = name
    const kept = file.read()[name]
    this.page = kept?.of === of ? kept : { of, lessons: {} }
  }

  get listing(): Listing | undefined {
    return this.page.listing
  }

  /** As listed. */
  listed(model: string): ModelFacts {
    return this.listing?.models.find(({ name }) => name === model) ?? { name: model, efforts: [] }
  }

  lessons(model: string): Lessons {
    const { at = 0, ...lessons } = this.page.lessons[model] ?? {}
    return Date.now() - at < LESSON_KEPT_MS ? lessons : {}
  }

  window(model: string): number {
    return this.lessons(model).window ?? this.listed(model).window ?? ASSUMED_WINDOW
  }

  keep(listing: Listing): void {
    if (JSON.stringify(listing) === JSON.stringify(this.listing)) return
    for (const model of listing.models) {
      const { name } = model
      const lessons = this.page.lessons[name]
      const before = this.listed(name)
      // The server was set otherwise, or updated.
      for (const fact of ['window', 'tools', 'pictures'] as const) {
        if (lessons && model[fact] !== before[fact]) delete lessons[fact]
      }
    }
    this.page.listing = listing
    this.save()
  }

  learn(model: string, lessons: Lessons): void {
    this.page.lessons[model] = { ...this.lessons(model), ...lessons, at: Date.now() }
    this.save()
  }

  /** The person has set something right, and wants it tried. */
  forgetLessons(): void {
    this.page.lessons = {}
    this.save()
  }

  private save(): void {
    try {
      this.file.change(pages => {
        pages[this.name] = this.page
      })
    } catch {
      // A full disk must not cost a list or an answer: all of this can be found out again.
    }
  }
}
