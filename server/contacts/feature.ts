import type { Feature } from '../app-context.ts'
import { contactEditingRoutes } from './editing-routes.ts'
import { contactReadingRoutes } from './reading-routes.ts'
import { contactTransferRoutes } from './transfer/transfer-routes.ts'

export function contacts(): Feature {
  return {
    routes: [...contactReadingRoutes, ...contactEditingRoutes, ...contactTransferRoutes],
    sessionFacts: () => ({ contactMailAvailable: true, contactEventsAvailable: true }),
  }
}
