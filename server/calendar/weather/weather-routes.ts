import type { AppContext } from '../../app-context.ts'
import { body, csrf, originCheck } from '../../http/guards.ts'
import { type Guard, type Route, type SignedInExchange, write } from '../../http/route.ts'
import { Failure } from '../../jmap/failure.ts'
import type { SignInSession } from '../../session-types.ts'
import { CalendarWeather } from './calendar-weather.ts'

const WINDOW = 60_000
const MOST = 10

export function weatherRoutes(app: AppContext): Route[] {
  const weather = new CalendarWeather(app)
  return [
    write(
      'api/calendar-weather',
      [originCheck, csrf('Reconnect before requesting weather.'), weatherLimit(app), body(1024)],
      ({ body }) => weather.report(body),
    ),
  ]
}

/** So many requests of a sign-in within a minute, which begins with the first of them. */
function weatherLimit({ now }: AppContext): Guard<SignedInExchange> {
  const windows = new WeakMap<SignInSession, { ends: number; count: number }>()
  return ({ session }) => {
    const open = windows.get(session)
    const current = open && now() < open.ends ? open : { ends: now() + WINDOW, count: 0 }
    if (current.count >= MOST) throw new Failure(429, 'WEATHER_LIMIT', 'Wait a minute before updating weather again.')
    current.count++
    windows.set(session, current)
  }
}
