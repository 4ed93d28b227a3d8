import type { EffectCallback } from 'react'

type Cleanup = ReturnType<EffectCallback>

interface Effect {
  inputs(): readonly unknown[]
  run(...inputs: readonly unknown[]): Cleanup
  lastInputs?: readonly unknown[]
  cleanup?: Cleanup
}

interface Subscribable {
  subscribe(listener: () => void): () => void
}

/** State outside of React components, and the effects that run when it changes. */
export class Store<State extends object> {
  state: State
  /** Aborted when the store stops. `start` creates a new one. */
  lifetime = AbortSignal.abort()
  #unsubscribe = () => {}
  readonly #listeners = new Set<() => void>()
  readonly #effects: Effect[] = []
  readonly #dependencies: Subscribable[]
  #runningEffects = false
  #batchDepth = 0

  /** When one of the dependencies changes, this store's effects and listeners run as well. */
  constructor(state: State, ...dependencies: Subscribable[]) {
    this.state = state
    this.#dependencies = dependencies
  }

  set(changes: Partial<State>): void {
    this.state = { ...this.state, ...changes }
    this.#notify()
  }

  /** Combines several changes into one, so that effects and listeners run only once. */
  batch(work: () => void): void {
    this.#batchDepth++
    try {
      work()
    } finally {
      this.#batchDepth--
      this.#notify()
    }
  }

  /** Like `useEffect`, but `run` receives the inputs: it runs at the start and whenever one of them has changed. */
  effect<const Inputs extends readonly unknown[]>(
    inputs: () => Inputs,
    // Not just `Inputs`, because `run` may take fewer parameters and must not determine the type of the inputs.
    run: (...inputs: { [Index in keyof Inputs]: Inputs[Index] }) => Cleanup,
  ): void {
    this.#effects.push({ inputs, run })
  }

  /**
   * Sends a request whose response goes into the state. The returned function cancels it, and a response that still
   * arrives is ignored.
   */
  request<Result>(
    request: (signal: AbortSignal) => Promise<Result>,
    onResult: (result: Result) => void,
    onError: (error: unknown) => void,
  ): () => void {
    const controller = new AbortController()
    const { signal } = controller
    request(signal).then(
      (result) => signal.aborted || onResult(result),
      (error) => signal.aborted || onError(error),
    )
    return () => controller.abort()
  }

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  get isRunning(): boolean {
    return !this.lifetime.aborted
  }

  /** Starts the effects. The returned function stops them. */
  start(): () => void {
    const controller = new AbortController()
    this.lifetime = controller.signal
    const unsubscribers = this.#dependencies.map((store) => store.subscribe(() => this.#notify()))
    this.#unsubscribe = () => {
      controller.abort()
      for (const unsubscribe of unsubscribers) unsubscribe()
    }
    this.#notify()
    return () => this.#stop()
  }

  #stop(): void {
    this.#unsubscribe()
    for (const effect of this.#effects) {
      effect.cleanup?.()
      effect.cleanup = undefined
      effect.lastInputs = undefined
    }
  }

  #notify(): void {
    if (this.#runningEffects || this.#batchDepth) return
    if (this.isRunning) this.#runEffects()
    for (const listener of this.#listeners) listener()
  }

  /** Repeats until no effect has run, because an effect can change the state that another one depends on. */
  #runEffects(): void {
    this.#runningEffects = true
    try {
      let ran: boolean
      do {
        ran = false
        for (const effect of this.#effects) ran = this.#runIfChanged(effect) || ran
      } while (ran)
    } finally {
      this.#runningEffects = false
    }
  }

  /** Runs the effect if its inputs have changed, and returns whether it did. */
  #runIfChanged(effect: Effect): boolean {
    const inputs = effect.inputs()
    if (effect.lastInputs && inputs.every((input, index) => Object.is(input, effect.lastInputs?.[index]))) return false
    effect.cleanup?.()
    effect.lastInputs = inputs
    effect.cleanup = effect.run(...inputs)
    return true
  }
}
