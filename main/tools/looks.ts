// Pictures and colours that the person gave to themselves and to their companions. They stay on this computer.

import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { extname, join } from 'node:path'
import { z } from 'zod'
import { isBase64 } from '../../bridge/base64.ts'
import type { AgentLook, Looks } from '../../bridge/records/agents.ts'
import type { LookStyle } from '../../bridge/requests/looks.ts'
import { isMissing } from '../../ground/error-code.ts'
import { writeFileAtomically } from '../../ground/files/atomic-file.ts'
import { pictureType } from '../../ground/files/picture-type.ts'

const DEFAULT_BLUR = 14
const MAX_BLUR = 40
/**
 * In bytes of the decoded picture, not of its longer base64 text. The keys are also the uses that
 * a picture can have.
 */
export const LIMITS = { avatar: 600_000, background: 3_000_000 }

type PictureUse = keyof typeof LIMITS

/** A plain name, so that it never leads out of the folder. What a field can't hold counts as absent. */
const pictureFile = z
  .string()
  .regex(/^[\w-]+\.\w+$/)
  .optional()
  .catch(undefined)

/**
 * Older shapes are converted before the fields are checked. Each field falls back by itself, so a
 * look with the accent `red` and the blur 2 keeps its blur. Unknown fields pass through and are
 * written again with the next save.
 */
const storedLook = z.preprocess(
  withPlainBackground,
  z.looseObject({
    avatar: pictureFile,
    background: pictureFile,
    accent: z
      .string()
      .regex(/^#[0-9a-f]{6}$/i)
      .optional()
      .catch(undefined),
    blur: z.number().min(0).max(MAX_BLUR).optional().catch(undefined),
  }),
)

/**
 * An entry that isn't an object becomes an empty look, without harm to the others. If `agents`
 * itself has the wrong shape, such as a list, the parse fails and the file counts as damaged.
 */
const storedLooks = z.looseObject({
  me: z.looseObject({ avatar: pictureFile }).optional().catch(undefined),
  agents: z.record(z.string(), storedLook.catch({})).default({}),
})

type StoredLook = z.output<typeof storedLook>
type StoredLooks = z.output<typeof storedLooks>

/**
 * Keeps the looks in `looks.json` and their pictures as files beside it. A change writes a new
 * picture first, then the JSON, and removes the former picture last, so a failure on the way
 * leaves the saved looks with their pictures. Records are copied and not altered in place, which
 * lets the methods still read the former names after a save.
 */
export class LooksFolder {
  readonly #folder: string
  readonly #file: string
  /**
   * The checked content of the file; undefined until a reading succeeds.
   */
  #stored: StoredLooks | undefined
  /**
   * The same content with its pictures as data URLs, built when first asked for and dropped at
   * each save.
   */
  #looks: Looks | undefined
  /** The file holds something else; it's kept for the person when the first change would replace it. */
  #isDamaged = false

  constructor(folder: string) {
    this.#folder = folder
    this.#file = join(folder, 'looks.json')
  }

  /** While the file can't be read, nobody has a look; the next call tries again. */
  getLooks(): Looks {
    try {
      this.#looks ??= this.#view(this.#load())
      return this.#looks
    } catch (error) {
      console.warn(`[tallowmere] ${(error as Error).message}`)
      return { me: { avatar: null }, agents: {} }
    }
  }

  /** `target` is a companion, or "me" for the person. */
  setLookImage(target: string, use: PictureUse, dataUrl: string): Looks {
    const isMe = target === 'me'
    if (isMe && use !== 'avatar') throw new Error('Only a picture can be set for you.')
    // Done before anything is loaded or written, so a refused picture changes nothing.
    const { bytes, extension } = readPicture(dataUrl, LIMITS[use])
    const stored = this.#load()
    const former = isMe ? stored.me?.avatar : stored.agents[target]?.[use]
    // The id `agent/1` gives `agent_1-avatar-`, a UUID and the extension, which fits the pattern
    // of `pictureFile`. The UUID keeps apart ids that become alike here, and makes sure that the
    // new file is never the former one removed below.
    const name = `${target.replace(/[^\w-]/g, '_').slice(0, 80)}-${use}-${randomUUID()}.${extension}`
    mkdirSync(this.#folder, { recursive: true })
    writeFileAtomically(join(this.#folder, name), bytes)
    try {
      this.#save(isMe ? { ...stored, me: { avatar: name } } : withLook(stored, target, { [use]: name }))
    } catch (error) {
      // Nothing in the saved file names the new picture, so it would stay behind unused.
      this.#remove(name)
      throw error
    }
    this.#remove(former)
    return this.getLooks()
  }

  clearLookImage(target: string, use: PictureUse): Looks {
    const stored = this.#load()
    // The avatar is the only picture a person can have, so the whole entry is dropped whatever
    // `use` says.
    if (target === 'me') {
      this.#save({ ...stored, me: undefined })
      this.#remove(stored.me?.avatar)
    } else {
      const former = stored.agents[target]
      // Without an entry the content is saved unchanged, so that clearing doesn't create an empty
      // look.
      this.#save(former ? withLook(stored, target, { [use]: undefined }) : stored)
      this.#remove(former?.[use])
    }
    return this.getLooks()
  }

  setLookStyle(agentId: string, { accent, blur }: LookStyle): Looks {
    this.#save(
      withLook(this.#load(), agentId, {
        ...(accent !== undefined && { accent: accent ?? undefined }),
        ...(blur !== undefined && { blur: Math.round(Math.min(MAX_BLUR, Math.max(0, blur))) }),
      }),
    )
    return this.getLooks()
  }

  forgetLook(agentId: string): void {
    const stored = this.#load()
    // An own key is required, so that an id such as `constructor` isn't found on the object's
    // prototype. For an unknown id nothing is written.
    if (!Object.hasOwn(stored.agents, agentId)) return
    const { [agentId]: former, ...agents } = stored.agents
    this.#save({ ...stored, agents })
    this.#remove(former?.avatar)
    this.#remove(former?.background)
  }

  /** The path of a companion's picture, when it has one. */
  avatarFileFor(agentId: string): string | null {
    try {
      const name = this.#load().agents[agentId]?.avatar
      const path = name && join(this.#folder, name)
      // The file may have been deleted since its name was saved, so a path is given only while it
      // exists.
      return path && existsSync(path) ? path : null
    } catch {
      return null
    }
  }

  #load(): StoredLooks {
    // When the reading throws, nothing is assigned and the next call reads again. A missing or
    // damaged file does give a value, which is kept.
    this.#stored ??= this.#read()
    return this.#stored
  }

  #read(): StoredLooks {
    let text: string
    try {
      text = readFileSync(this.#file, 'utf8')
    } catch (cause) {
      // Only a missing file means that there are no looks yet. If other errors were treated the
      // same way, the next save would replace looks that are merely out of reach.
      if (isMissing(cause)) return { agents: {} }
      throw new Error("The saved pictures and colours can't be read just now. Nothing was changed.", { cause })
    }
    try {
      return storedLooks.parse(JSON.parse(text))
    } catch {
      // Reached for broken JSON and for JSON of the wrong shape alike. The file isn't touched
      // until `#save`.
      this.#isDamaged = true
      return { agents: {} }
    }
  }

  #save(next: StoredLooks): void {
    mkdirSync(this.#folder, { recursive: true })
    if (this.#isDamaged) {
      renameSync(this.#file, join(this.#folder, `looks-damaged-${randomUUID()}.json`))
      // Cleared before the write: if that fails, the next save must not try to rename a file that
      // has already moved.
      this.#isDamaged = false
    }
    writeFileAtomically(this.#file, JSON.stringify(next, null, 2))
    // Only after the write has succeeded, so that a failed save leaves the memory in step with the
    // file.
    this.#stored = next
    this.#looks = undefined
  }

  #view({ me, agents }: StoredLooks): Looks {
    const looks = Object.entries(agents).map(([id, look]): [string, AgentLook] => [
      id,
      {
        avatar: this.#picture(look.avatar),
        accent: look.accent ?? null,
        background: this.#picture(look.background),
        blur: look.blur ?? DEFAULT_BLUR,
      },
    ])
    // A look with nothing but a blur is left out here but stays in the file. The same goes for one
    // whose picture files can't be read, since those have become null above.
    const shown = looks.filter(([, { avatar, accent, background }]) => avatar || accent || background)
    return { me: { avatar: this.#picture(me?.avatar) }, agents: Object.fromEntries(shown) }
  }

  #picture(name: string | undefined): string | null {
    if (!name) return null
    try {
      // The media type is `jpeg` while the files are saved as `.jpg`; the other extensions equal
      // their type.
      const type = extname(name).slice(1).replace('jpg', 'jpeg')
      return `data:image/${type};base64,${readFileSync(join(this.#folder, name), 'base64')}`
    } catch {
      return null
    }
  }

  /** A file that can't be removed only takes room. */
  #remove(name: string | undefined): void {
    try {
      if (name) rmSync(join(this.#folder, name), { force: true })
    } catch (error) {
      console.warn(`[tallowmere] an old picture couldn't be removed: ${(error as Error).message}`)
    }
  }
}

/** An undefined field is removed with the next save. */
const withLook = (stored: StoredLooks, agentId: string, change: StoredLook): StoredLooks => ({
  ...stored,
  agents: { ...stored.agents, [agentId]: { ...stored.agents[agentId], ...change } },
})

/**
 * Decodes a picture sent as a data URL, or throws a reason that can be shown. The type has to be
 * right twice: in the label, and in the bytes themselves.
 */
function readPicture(dataUrl: string, limit: number): { bytes: Buffer; extension: string } {
  const [head, type] = /^data:image\/(png|jpeg|webp);base64,/.exec(dataUrl) ?? []
  // Without a matching head this is the whole text, which the check below then refuses.
  const data = dataUrl.slice(head?.length)
  const unusable = "That isn't a picture Tallowmere can use."
  // The last test allows padding only at the end: `AA==BB` is refused because a character follows
  // the `=`.
  if (!head || !type || !isBase64(data) || /=[^=]/.test(data)) throw new Error(unusable)
  const bytes = Buffer.from(data, 'base64')
  if (bytes.length === 0) throw new Error('The picture is empty.')
  if (bytes.length > limit) throw new Error('That picture is too large.')
  if (pictureType(bytes) !== `image/${type}`) throw new Error(unusable)
  return { bytes, extension: type === 'jpeg' ? 'jpg' : type }
}

/** A background was once a record of a picture or of a colour. */
function withPlainBackground(look: unknown): unknown {
  if (typeof look !== 'object' || look === null) return look
  const { soften: _, ...rest } = look as Record<string, unknown>
  // A background that is already a plain name, or absent, needs no conversion.
  if (typeof rest.background !== 'object' || rest.background === null) return rest
  const { kind, file, color } = rest.background as Record<string, unknown>
  // The name taken over here still has to pass `pictureFile`, as this runs before the fields are
  // checked.
  if (kind === 'image') return { ...rest, background: file }
  // A colour becomes the accent unless the look already has one, so `{ kind: 'color', color:
  // '#123456' }` alone gives the accent `#123456` and no background.
  return { ...rest, background: undefined, accent: rest.accent ?? (kind === 'color' ? color : undefined) }
}
