import { setTimeout as sleep } from 'node:timers/promises'
import { Failure } from '../../lib/failure.ts'

/** In milliseconds. */
const PAUSES = [500, 2000, 4000]
const OF_LINE = ['CONNECTION_FAILED', 'ATTACHMENT_UNREACHABLE']

/** Does what may be done again once more when the line to the mail server breaks for a moment. */
export async function patiently<Result>(work: () => Promise<Result>): Promise<Result> {
  for (const pause of PAUSES) {
    try {
      return await work()
    } catch (error) {
      if (!(error instanceof Failure) || !OF_LINE.includes(error.code)) throw error
      await sleep(pause)
    }
  }
  return work()
}
