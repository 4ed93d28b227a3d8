import type { PublicSession } from '../../shared/session.ts'
import { customRecord } from '../bridge/other-provider.ts'
import { connectionVersion } from '../http/tokens.ts'
import { keepsPrivateDocuments } from '../mail/organising/inbox-document.ts'
import type { SignInSession } from './session-types.ts'

/** What the page may know of a connection: whose it is, and which features it switches on. */
export function publicSession(session: SignInSession): PublicSession {
  const { server, jmap } = session
  const documentAccounts = jmap.accounts.map(({ id }) => id).filter((id) => keepsPrivateDocuments(jmap, id))
  const drafts = server.drafts === true
  const mailActions = server.mailActions === true
  return {
    connectionId: session.connectionId,
    connectionVersion: connectionVersion(session),
    csrf: session.csrf,
    serverId: server.id,
    serverLabel: server.label || server.id,
    ...(server.custom && { customProvider: customRecord(server) }),
    username: jmap.username,
    accounts: jmap.accounts,
    primaryAccountId: jmap.primaryAccountId,
    contactAccounts: jmap.contactAccounts,
    primaryContactAccountId: jmap.primaryContactAccountId,
    calendarAccounts: jmap.calendarAccounts,
    primaryCalendarAccountId: jmap.primaryCalendarAccountId,
    fileAccounts: jmap.fileAccounts,
    primaryFileAccountId: jmap.primaryFileAccountId,
    sharingAccounts: [],
    tagCatalogAccounts: documentAccounts,
    imageTrustAccounts: documentAccounts,
    calendarAvailabilityAccounts: [],
    readOnly: !drafts && !mailActions,
    draftsAvailable: drafts,
    mailActionsAvailable: mailActions,
    tagsAvailable: mailActions,
    templatesAvailable: false,
    mailImportAvailable: false,
    contactMailAvailable: false,
    contactEventsAvailable: false,
    contactMergesAvailable: false,
    calendarSchedulingAvailable: false,
    calendarFeedsAvailable: false,
    calendarAlertsAvailable: false,
    legacyCalendarAlerts: jmap.legacyCalendarAlerts,
    fileFoldersAvailable: false,
    fileStagesAvailable: false,
  }
}
