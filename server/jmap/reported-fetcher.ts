import { Failure } from '../lib/failure.ts'
import { logCause } from '../lib/log.ts'
import { connectionTrouble } from './connection-trouble.ts'
import { CLOSED, errorCode, type Fetcher } from './protocol.ts'

/** A kept connection may close at any time, and a request whose asker has left is ended on purpose. */
const USUAL = [...CLOSED, 'AbortError']

/**
 * Tells whoever looks after this server why another one gives no answers; people only read that it does not. `nameOf`
 * says what they know it as.
 */
export function reportedFetcher(fetcher: Fetcher, nameOf: (origin: string) => string): Fetcher {
  return async (url, init) => {
    const { origin } = new URL(url)
    const report = (trouble: string) => logCause(`${origin} ${trouble}`, `${nameOf(origin)} at ${origin} ${trouble}.`)
    try {
      const response = await fetcher(url, init)
      if (response.status >= 500) report(`answers with status ${response.status}`)
      return response
    } catch (error) {
      // What was to be sent could not be read here: that is no trouble of the other one.
      if (error instanceof Error && error.cause instanceof Failure) throw error.cause
      const code = errorCode(error)
      if (!USUAL.includes(code)) report(connectionTrouble(code))
      throw error
    }
  }
}
