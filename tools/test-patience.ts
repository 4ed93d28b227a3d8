import { vi } from 'vitest'

const { waitFor } = vi

/** As patient as `expect.poll` by the configuration, which has no setting for this one. */
vi.waitFor = (callback, options = 10_000) => waitFor(callback, options)
