import type { JmapDiscovery } from './discovery.ts'

/** Gives each sign-in a value of its own: made when it is first asked for, and gone with the sign-in. */
export function perSignIn<Value extends object, SignIn extends object = JmapDiscovery>(
  make: () => Value,
): (session: SignIn) => Value {
  const values = new WeakMap<SignIn, Value>()
  return (session) => {
    const value = values.get(session) ?? make()
    values.set(session, value)
    return value
  }
}

/** By each sign-in, the first one of its person. */
const firsts = new WeakMap<object, object>()

/** These sign-ins are those of one person. */
export function ofOnePerson([first, ...others]: object[]): void {
  if (first) for (const other of others) firsts.set(other, personOf(first))
}

/** The same for all sign-ins of a person. */
export function personOf(signIn: object): object {
  return firsts.get(signIn) ?? signIn
}

/** What is too large to be there for each of the hundred sign-ins that a person may have. */
export function perPerson<Value extends object>(make: () => Value): (session: JmapDiscovery) => Value {
  const valueFor = perSignIn<Value, object>(make)
  return (session) => valueFor(personOf(session))
}

interface Limits<Value> {
  /** Milliseconds from the moment in which an entry was set. */
  lifetime?: number
  /** The entries that were set first make room for the others. */
  most?: number
  /** What an entry takes up of `most`, where that does not count entries. */
  weigh?: (value: Value) => number
}

/** Milliseconds. Who calls may name the moment in which its work began. */
const CLOCK_JUMP = 60_000

/** A map that forgets. Every call names the moment, as clocks belong to those who call. */
export class ShortMemory<Value> {
  /** In the order in which they end. */
  readonly #entries = new Map<string, { value: Value; ends: number; weight: number }>()
  readonly #lifetime: number
  readonly #most: number
  readonly #weigh: (value: Value) => number
  #weight = 0

  constructor({
    lifetime = Number.POSITIVE_INFINITY,
    most = Number.POSITIVE_INFINITY,
    weigh = () => 1,
  }: Limits<Value>) {
    this.#lifetime = lifetime
    this.#most = most
    this.#weigh = weigh
  }

  get(key: string, now = Date.now()): Value | undefined {
    const entry = this.#entries.get(key)
    if (!entry || entry.ends <= now) return undefined
    // A clock that was put back must not make a minute last an hour.
    return entry.ends - now > this.#lifetime + CLOCK_JUMP ? undefined : entry.value
  }

  /** A key that is set again starts anew. */
  set(key: string, value: Value, now = Date.now()): void {
    this.delete(key)
    const weight = this.#weigh(value)
    this.#entries.set(key, { value, ends: now + this.#lifetime, weight })
    this.#weight += weight
    for (const [oldest, { ends }] of this.#entries) {
      if (ends > now && this.#weight <= this.#most) break
      this.delete(oldest)
    }
  }

  delete(key: string): void {
    this.#weight -= this.#entries.get(key)?.weight ?? 0
    this.#entries.delete(key)
  }

  count(now = Date.now()): number {
    for (const [oldest, { ends }] of this.#entries) {
      if (ends > now) break
      this.delete(oldest)
    }
    return this.#entries.size
  }
}
