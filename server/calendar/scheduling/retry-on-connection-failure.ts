import { setTimeout as sleep } from 'node:timers/promises'
import { Failure } from '../../lib/failure.ts'

const RETRY_DELAYS_MS = [500, 2000, 4000]
const CONNECTION_ERRORS = ['CONNECTION_FAILED', 'ATTACHMENT_UNREACHABLE']

/** Repeats an operation if the connection to the mail server fails. The operation has to be safe to repeat. */
export async function retryOnConnectionFailure<Result>(operation: () => Promise<Result>): Promise<Result> {
  for (const delay of RETRY_DELAYS_MS) {
    try {
      return await operation()
    } catch (error) {
      if (!(error instanceof Failure) || !CONNECTION_ERRORS.includes(error.code)) throw error
      await sleep(delay)
    }
  }
  return operation()
}
