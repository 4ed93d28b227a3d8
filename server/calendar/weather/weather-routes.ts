import type { AppContext } from '../../app-context.ts'
import { body, csrf, originCheck } from '../../http/guards.ts'
import { type Guard, type Route, type SignedInExchange, write } from '../../http/route.ts'
import { perSignIn } from '../../jmap/sign-in-memory.ts'
import { Failure } from '../../lib/failure.ts'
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
  const windows = perSignIn(() => ({ ends: 0, count: 0 }))
  return ({ session }) => {
    const window = windows(session.jmap)
    if (now() >= window.ends) Object.assign(window, { ends: now() + WINDOW, count: 0 })
    if (window.count >= MOST) throw new Failure(429, 'WEATHER_LIMIT', 'Wait a minute before updating weather again.')
    window.count++
  }
}
