import type { AppContext, Feature } from '../app-context.ts'
import { fileBrowsingRoutes } from './browsing-routes.ts'
import { fileSharingRoutes } from './sharing-routes.ts'
import { fileWritingRoutes } from './writing-routes.ts'

export function files(_: AppContext): Feature {
  return { routes: [...fileBrowsingRoutes, ...fileWritingRoutes, ...fileSharingRoutes] }
}
