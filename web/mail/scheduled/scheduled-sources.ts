import type { DraftScope } from '../../api/draft-scope.ts'
import type { LiveSource, MailSource } from '../../api/source.ts'
import { accountSources, reachableSources } from '../../workspace/account.ts'

/** The accounts whose scheduled mail can be listed and canceled: the shown ones, and the one that is asked for. */
export function scheduledSources(source: MailSource, wanted?: DraftScope): LiveSource[] {
  const shown = accountSources(source)
  const other = reachableSources(source).filter((one) => one.draftScope === wanted && !shown.includes(one))
  return [...shown, ...other].filter(({ scheduled, cancelScheduled }) => scheduled && cancelScheduled)
}
