/*
 * Puts together the mail part of the server: it opens four stores in the vault, hands each to the
 * routes that work with it, and returns routes, stores and the facts a session is told about mail.
 * Without a vault the stores are undefined. The routes are registered all the same, and templates
 * and import are reported as unavailable.
 */
import type { AppContext, Feature } from '../app-context.ts'
import { draftRoutes } from './draft-routes.ts'
import { supportsPrivateDocuments } from './organizing/inbox-document.ts'
import { organizingRoutes } from './organizing/organizing-routes.ts'
import { downloadRoutes } from './reading/download-routes.ts'
import { readingRoutes } from './reading/reading-routes.ts'
import { PausedRules } from './rules/paused-rules.ts'
import { ruleRoutes } from './rules/rule-routes.ts'
import { identityRoutes } from './senders/identity-routes.ts'
import { LongSignatures } from './senders/long-signatures.ts'
import { shareNotificationRoutes } from './sharing-updates/share-notification-routes.ts'
import { mailTemplateStore } from './templates/mail-templates.ts'
import { templateRoutes } from './templates/template-routes.ts'
import { ImportJournal } from './transfer/import-journal.ts'
import { exportRoutes, importRoutes } from './transfer/transfer-routes.ts'

export function mail({ vault, now }: AppContext): Feature {
  const imports = vault?.store('mail-imports', (directory, key) => new ImportJournal(directory, key, now))
  const templates = vault?.store('templates', (directory, key) => mailTemplateStore(directory, key, now))
  const signatures = vault?.store('signatures', (directory, key) => new LongSignatures(directory, key))
  const paused = vault?.store('paused-rules', (directory, key) => new PausedRules(directory, key, now))
  // Stores that could not be opened are filtered out of scopeStores, so without a vault that list
  // is empty.
  return {
    routes: [
      ...readingRoutes,
      ...downloadRoutes,
      ...organizingRoutes,
      ...draftRoutes(),
      ...identityRoutes(signatures),
      ...ruleRoutes(paused, now),
      ...shareNotificationRoutes,
      ...templateRoutes(templates),
      ...exportRoutes(now),
      ...importRoutes(imports, now),
    ],
    scopeStores: [imports, templates, signatures, paused].filter((store) => store !== undefined),
    sessionFacts({ server, jmap }) {
      // Tag definitions and image permissions need the same support from the mail server, so one
      // list of account ids answers for both.
      const documentAccounts = jmap.accounts.map(({ id }) => id).filter((id) => supportsPrivateDocuments(jmap, id))
      // Only a literal true counts, so a setting that is missing means off.
      const drafts = server.drafts === true
      const mailActions = server.mailActions === true
      // With drafts on and mail actions off, readOnly is false although tagsAvailable is false
      // too: readOnly needs both to be off.
      return {
        sharingAccounts: jmap.principalAccounts.map(({ id, name, readOnly }) => ({
          id,
          name: name || jmap.username,
          readOnly,
        })),
        tagCatalogAccounts: documentAccounts,
        imageTrustAccounts: documentAccounts,
        readOnly: !drafts && !mailActions,
        draftsAvailable: drafts,
        mailActionsAvailable: mailActions,
        tagsAvailable: mailActions,
        templatesAvailable: drafts && templates !== undefined,
        mailImportAvailable: imports !== undefined,
      }
    },
  }
}
