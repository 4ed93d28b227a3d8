import type { AppContext, Feature } from '../app-context.ts'
import { fileBrowsingRoutes } from './browsing-routes.ts'
import { FileStaging } from './staging/file-staging.ts'
import { stagingRoutes } from './staging-routes.ts'
import { fileWritingRoutes } from './writing-routes.ts'

const TIDYING = 5 * 60_000

export function files({ vault, now }: AppContext): Feature {
  const staging = vault?.store('file-staging', (directory, key) => new FileStaging(directory, key, { now }))
  // A disk that fails now is told to whoever uploads.
  const tidy = () => void staging?.prune().catch(() => {})
  tidy()
  const tidying = setInterval(tidy, TIDYING).unref()
  return {
    routes: [...fileBrowsingRoutes, ...fileWritingRoutes, ...stagingRoutes(staging)],
    sessionFacts: ({ server, jmap }) => ({
      fileStagesAvailable: staging !== undefined && server.mailActions === true && jmap.fileAccounts.length > 0,
    }),
    close: () => clearInterval(tidying),
  }
}
