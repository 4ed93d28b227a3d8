import type { LiveSource, MailSource } from '../../api/source.ts'
import { accountSources } from '../../workspace/account.ts'

/** The accounts whose scheduled mail can be listed and canceled. */
export function scheduledSources(source: MailSource): LiveSource[] {
  return accountSources(source).filter(({ scheduled, cancelScheduled }) => scheduled && cancelScheduled)
}
