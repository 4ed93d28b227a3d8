/*
 * Puts together the routes and session facts for contacts, with one store of merge journals shared
 * by the merge routes, the scope stores and the check for whether merging is available.
 */
import type { AppContext, Feature } from '../app-context.ts'
import { contactEditingRoutes } from './editing-routes.ts'
import { MergeJournal } from './merging/merge-journal.ts'
import { mergeRoutes } from './merging/merge-routes.ts'
import { contactReadingRoutes } from './reading-routes.ts'
import { contactTransferRoutes } from './transfer/transfer-routes.ts'

export function contacts({ vault, now }: AppContext): Feature {
  // Undefined without a vault. Merging is then reported as unavailable, even for sessions with
  // contact accounts.
  const merges = vault?.store('contact-merges', (directory, key) => new MergeJournal(directory, key, now))
  return {
    routes: [...contactReadingRoutes, ...contactEditingRoutes, ...contactTransferRoutes, ...mergeRoutes(merges)],
    scopeStores: merges && [merges],
    sessionFacts: ({ jmap }) => ({
      contactMailAvailable: true,
      contactEventsAvailable: true,
      contactMergesAvailable: merges !== undefined && jmap.contactAccounts.length > 0,
    }),
  }
}
