/*
 * Builds the description of a sign-in that is sent to the page. `baseSession` copies the identity
 * and account lists and sets what depends on features to empty or unavailable, then the
 * `sessionFacts` of the features are laid over it. A feature that reports nothing therefore leaves
 * its functions switched off.
 */
import type { PublicSession } from '../../shared/accounts/session.ts'
import type { AppContext } from '../app-context.ts'
import { customRecord } from '../bridge/providers/other-provider.ts'
import { connectionVersion } from '../http/tokens.ts'
import type { SignInSession } from '../session-types.ts'

/** Returns what the page may know about a sign-in. Each feature adds its part. */
export function publicSession({ features }: AppContext, session: SignInSession): PublicSession {
  const parts = features.map(({ sessionFacts }) => sessionFacts?.(session))
  // Later parts overwrite earlier ones, so the order of `features` decides if two set the same
  // field. `Object.assign` skips the undefined part of a feature without `sessionFacts`.
  return Object.assign(baseSession(session), ...parts)
}

/** Everything that a feature hasn't set is unavailable. */
function baseSession(session: SignInSession): PublicSession {
  const { server, jmap } = session
  // The fields are listed one by one and not spread from the session, which keeps `auth` out of
  // the result.
  return {
    connectionId: session.connectionId,
    connectionVersion: connectionVersion(session),
    csrf: session.csrf,
    remember: session.remember,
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
