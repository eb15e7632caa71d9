import type { OwnedWork, QuitPart } from '../system/quit-part.ts'

/** Rooms that are made one after another. Each finds what the earlier ones offer, by name, and adds its own. */
export class House<Offers extends object> {
  readonly offers: Offers
  readonly #parts: QuitPart[]

  constructor(offers: Offers, parts: QuitPart[] = []) {
    this.offers = offers
    this.#parts = parts
  }

  with<Room extends object>(create: (earlier: Offers) => Room & { atQuit?: QuitPart }) {
    const { atQuit = {}, ...offers } = create(this.offers)
    const taken = Object.keys(offers).find(name => name in this.offers)
    if (taken) throw new Error(`Two rooms offer "${taken}".`)
    return new House({ ...this.offers, ...offers } as Offers & Omit<Room, 'atQuit'>, [...this.#parts, atQuit])
  }

  get ownedWork(): OwnedWork {
    return {
      cancel: this.#parts.flatMap(part => part.cancel ?? []),
      close: this.#parts.flatMap(part => part.close ?? []),
      reopen: this.#parts.flatMap(part => part.reopen ?? []),
    }
  }
}
