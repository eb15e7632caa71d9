import type { OwnedWork, QuitPart } from '../system/quit-part.ts'

/** What a front door gives beside its offers. */
interface Duties<Given> {
  atQuit?: QuitPart
  /** What rooms that were made earlier need of this one. */
  forLowerRooms?: Given
}

/** Rooms that are made one after another. Each finds what the earlier ones offer, by name, and adds its own. */
export class House<Offers extends object, Served extends object = object> {
  readonly offers: Offers
  /** All that the rooms give to those below them. */
  readonly forLowerRooms: Served
  readonly #parts: QuitPart[]

  constructor(offers: Offers, forLowerRooms = {} as Served, parts: QuitPart[] = []) {
    this.offers = offers
    this.forLowerRooms = forLowerRooms
    this.#parts = parts
  }

  with<Room extends object, Given extends object = object>(create: (earlier: Offers) => Room & Duties<Given>) {
    const { atQuit = {}, forLowerRooms, ...offers } = create(this.offers)
    return new House(
      joined(this.offers, offers as Omit<Room, keyof Duties<Given>>),
      joined(this.forLowerRooms, (forLowerRooms ?? {}) as Given),
      [...this.#parts, atQuit],
    )
  }

  get ownedWork(): OwnedWork {
    return {
      cancel: this.#parts.flatMap(part => part.cancel ?? []),
      close: this.#parts.flatMap(part => part.close ?? []),
      reopen: this.#parts.flatMap(part => part.reopen ?? []),
    }
  }
}

function joined<Earlier extends object, Added extends object>(earlier: Earlier, added: Added): Earlier & Added {
  const taken = Object.keys(added).find(name => name in earlier)
  if (taken) throw new Error(`Two rooms offer "${taken}".`)
  return { ...earlier, ...added }
}
