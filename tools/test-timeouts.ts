import { vi } from 'vitest'

const { waitFor } = vi

/** Vitest has a setting for the timeout of `expect.poll`, but not for that of `vi.waitFor`. */
vi.waitFor = (callback, options = 10_000) => waitFor(callback, options)
