import type { DraftScope } from '../../api/draft-scope.ts'
import type { LiveSource, MailSource } from '../../api/source.ts'
import { accountSources, allSources } from '../../workspace/account.ts'

/**
 * The accounts whose scheduled mail can be listed and canceled: those that are shown, and the one with the given scope.
 */
export function scheduledSources(source: MailSource, scope?: DraftScope): LiveSource[] {
  const visibleSources = accountSources(source)
  const otherSource = allSources(source).filter((one) => one.draftScope === scope && !visibleSources.includes(one))
  return [...visibleSources, ...otherSource].filter(({ scheduled, cancelScheduled }) => scheduled && cancelScheduled)
}
