import type { EffectCallback } from 'react'

type Cleanup = ReturnType<EffectCallback>

interface Effect {
  inputs(): readonly unknown[]
  run(...inputs: readonly unknown[]): Cleanup
  lastInputs?: readonly unknown[]
  cleanup?: Cleanup
}

interface Followed {
  subscribe(listener: () => void): () => void
}

/** State outside of what draws it, and the work that follows its changes. */
export class Store<State extends object> {
  state: State
  /** Ends with the store; a new one begins when it starts again. */
  lifetime = AbortSignal.abort()
  #end = () => {}
  readonly #listeners = new Set<() => void>()
  readonly #effects: Effect[] = []
  readonly #followed: Followed[]
  #settling = false
  #held = 0

  /** What this one reads of the followed stores counts as its own state. */
  constructor(state: State, ...followed: Followed[]) {
    this.state = state
    this.#followed = followed
  }

  set(changes: Partial<State>): void {
    this.state = { ...this.state, ...changes }
    this.#changed()
  }

  /** Makes several changes that others see as one. */
  together(work: () => void): void {
    this.#held++
    try {
      work()
    } finally {
      this.#held--
      this.#changed()
    }
  }

  /** Like `useEffect`, but `run` receives the inputs: it runs at the start and whenever one of them has changed. */
  effect<const Inputs extends readonly unknown[]>(
    inputs: () => Inputs,
    // Not just `Inputs`: `run` may take fewer, and must not decide how many there are.
    run: (...inputs: { [Index in keyof Inputs]: Inputs[Index] }) => Cleanup,
  ): void {
    this.#effects.push({ inputs, run })
  }

  /** Asks for something that the state shows. The result ends it: what comes after that is dropped. */
  request<Answer>(
    request: (signal: AbortSignal) => Promise<Answer>,
    take: (answer: Answer) => void,
    fail: (error: unknown) => void,
  ): () => void {
    const asked = new AbortController()
    const { signal } = asked
    request(signal).then(
      (answer) => signal.aborted || take(answer),
      (error) => signal.aborted || fail(error),
    )
    return () => asked.abort()
  }

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  get running(): boolean {
    return !this.lifetime.aborted
  }

  /** Begins the effects; the result ends them. */
  start(): () => void {
    const life = new AbortController()
    this.lifetime = life.signal
    const ends = this.#followed.map((store) => store.subscribe(() => this.#changed()))
    this.#end = () => {
      life.abort()
      for (const end of ends) end()
    }
    this.#changed()
    return () => this.#stop()
  }

  #stop(): void {
    this.#end()
    for (const effect of this.#effects) {
      effect.cleanup?.()
      effect.cleanup = undefined
      effect.lastInputs = undefined
    }
  }

  #changed(): void {
    if (this.#settling || this.#held) return
    if (this.running) this.#settle()
    for (const listener of this.#listeners) listener()
  }

  /** An effect may change the state, which may concern another. */
  #settle(): void {
    this.#settling = true
    try {
      let ran: boolean
      do {
        ran = false
        for (const effect of this.#effects) ran = this.#follow(effect) || ran
      } while (ran)
    } finally {
      this.#settling = false
    }
  }

  /** Whether its inputs had changed. */
  #follow(effect: Effect): boolean {
    const inputs = effect.inputs()
    if (effect.lastInputs && inputs.every((input, index) => Object.is(input, effect.lastInputs?.[index]))) return false
    effect.cleanup?.()
    effect.lastInputs = inputs
    effect.cleanup = effect.run(...inputs)
    return true
  }
}
