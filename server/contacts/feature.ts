import type { Feature } from '../app-context.ts'
import { contactReadingRoutes } from './reading-routes.ts'

export function contacts(): Feature {
  return {
    routes: contactReadingRoutes,
    sessionFacts: () => ({ contactMailAvailable: true }),
  }
}
