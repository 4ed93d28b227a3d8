import type { AppContext, Feature } from '../app-context.ts'
import { fileBrowsingRoutes } from './browsing-routes.ts'

export function files(_: AppContext): Feature {
  return { routes: [...fileBrowsingRoutes] }
}
