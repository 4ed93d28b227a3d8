/*
 * Offers the forecast as a route for signed-in users, with a limit on requests for each sign-in.
 * The route uses a single CalendarWeather, so that all sign-ins share its cache.
 */
import type { AppContext } from '../../app-context.ts'
import { body, csrf, originCheck } from '../../http/guards.ts'
import { type Guard, post, type Route, type SignedInExchange } from '../../http/route.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { Failure } from '../../lib/failure.ts'
import { CalendarWeather } from './calendar-weather.ts'

const WINDOW_MS = 60_000
const MAX_REQUESTS = 10

export function weatherRoutes(app: AppContext): Route[] {
  const weather = new CalendarWeather(app)
  return [
    post(
      'api/calendar-weather',
      [originCheck, csrf('Reconnect before requesting weather.'), limitRequests(app), body(1024)],
      ({ body }) => weather.report(body),
    ),
  ]
}

/** Limits how many requests a sign-in can send in a minute. */
function limitRequests({ now }: AppContext): Guard<SignedInExchange> {
  const windows = perSignIn(() => ({ ends: 0, count: 0 }))
  return ({ session }) => {
    const window = windows(session.jmap)
    // A window starts with the first request after the previous one has ended. As `ends` is 0 at
    // first, the first request opens one.
    if (now() >= window.ends) Object.assign(window, { ends: now() + WINDOW_MS, count: 0 })
    if (window.count >= MAX_REQUESTS)
      throw new Failure(429, 'WEATHER_LIMIT', 'Wait a minute before updating weather again.')
    // Rejected requests don't get here, so they neither count nor extend the wait.
    window.count++
  }
}
