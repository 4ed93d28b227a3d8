import type { DraftScope } from '../../api/draft-scope.ts'
import type { LiveSource, MailSource } from '../../api/source.ts'
import { accountSources, allSources } from '../../workspace/account.ts'

/**
 * The accounts whose scheduled mail can be listed and canceled: those that are shown, and the one with the given scope.
 * If nothing can be sent from a shared mailbox, replies to its messages are scheduled in the user's own account.
 */
export function scheduledSources(source: MailSource, canSend: boolean, scope?: DraftScope): LiveSource[] {
  const visibleSources = accountSources(source).flatMap((each) => (canSend ? each : (each.ownAccount ?? [])))
  const otherSource = allSources(source).filter((one) => one.draftScope === scope && !visibleSources.includes(one))
  return [...visibleSources, ...otherSource].filter(({ scheduled, cancelScheduled }) => scheduled && cancelScheduled)
}
