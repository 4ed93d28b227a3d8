import { type Clock, pause } from '../lib/clock.ts'
import { timeText } from '../lib/local-date-time.ts'
import { ApiError, secondsToWait } from './request.ts'

/** Long work that a mail server can hold up. */
export interface Limited {
  stop: AbortSignal
  clock: Clock
  tell(status: string): void
}

/** A mail server takes only so much in a time: what it refuses for that is asked for again once it says. */
export async function afterLimit<Answer>(
  { stop, clock, tell }: Limited,
  status: string,
  request: () => Promise<Answer>,
): Promise<Answer> {
  for (;;) {
    try {
      return await request()
    } catch (error) {
      if (!(error instanceof ApiError) || error.status !== 429) throw error
      const seconds = secondsToWait(error)
      const time = timeText(Date.now() + seconds * 1000)
      tell(`The mail server takes no more for now. Tavro goes on at ${time}.`)
      await pause(clock, seconds * 1000, stop)
      tell(status)
    }
  }
}
