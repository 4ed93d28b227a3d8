import type { PublicSession } from '../../shared/accounts/session.ts'
import type { AppContext } from '../app-context.ts'
import { customRecord } from '../bridge/providers/other-provider.ts'
import { connectionVersion } from '../http/tokens.ts'
import type { SignInSession } from '../session-types.ts'

/** What the page may know of a connection: whose it is, and what each feature tells of it. */
export function publicSession({ features }: AppContext, session: SignInSession): PublicSession {
  const facts = features.map(({ sessionFacts }) => sessionFacts?.(session))
  return Object.assign(ownFacts(session), ...facts)
}

/** The facts of the sign-in itself; what a feature has not told is not there. */
function ownFacts(session: SignInSession): PublicSession {
  const { server, jmap } = session
  return {
    connectionId: session.connectionId,
    connectionVersion: connectionVersion(session),
    csrf: session.csrf,
    ...(session.notRemembered && { notRemembered: true }),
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
    tagCatalogAccounts: [],
    imageTrustAccounts: [],
    calendarAvailabilityAccounts: [],
    readOnly: true,
    draftsAvailable: false,
    mailActionsAvailable: false,
    tagsAvailable: false,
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
