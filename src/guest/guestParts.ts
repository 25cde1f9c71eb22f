/**
 * State that modules keep for a guest: a tab, an embedded page or a popup. Each module adds its own part when
 * it first needs one. When the guest is destroyed all parts are disposed of, in the order in which they were added.
 */
import type { WebContents } from 'electron';

type Guest = Map<object, { dispose?(): void }>;

const guests = new WeakMap<WebContents, Guest>();
const living = new Map<number, Guest>();

/** One kind of part: dialogs, file choosers, page tools. Its `dispose`, if any, is called once its guest is gone. */
export class GuestParts<Part extends object, Args extends unknown[] = []> {
  readonly #make: (guest: WebContents, ...args: Args) => Part;

  constructor(make: (guest: WebContents, ...args: Args) => Part) {
    this.#make = make;
  }

  /** The guest's part, which the first call makes. */
  of(guest: WebContents, ...args: Args): Part {
    const known = this.find(guest);
    if (known) return known;
    const part = this.#make(guest, ...args);
    partsOf(guest).set(this, part);
    return part;
  }

  /** The guest's part, if there is one. An id finds only living guests. */
  find(guest: WebContents | number): Part | undefined {
    const parts = typeof guest === 'number' ? living.get(guest) : guests.get(guest);
    return parts?.get(this) as Part | undefined;
  }

  /** The parts of all living guests. */
  get all(): Part[] {
    return [...living.keys()].flatMap((id) => this.find(id) ?? []);
  }
}

function partsOf(guest: WebContents): Guest {
  const known = guests.get(guest);
  if (known) return known;
  const parts: Guest = new Map();
  guests.set(guest, parts);
  if (guest.isDestroyed()) return parts;
  const { id } = guest;
  living.set(id, parts);
  guest.once('destroyed', () => {
    for (const part of parts.values()) part.dispose?.();
    living.delete(id);
  });
  return parts;
}
