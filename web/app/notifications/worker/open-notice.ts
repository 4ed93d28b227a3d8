import { isNonEmptyLine, isObject } from '../../../../shared/lib/json.ts'
import { calendarNoticeOf } from '../../../api/reminder-notices.ts'
import { mailNoticeOf } from '../mail-notice.ts'
import { isScope } from './push-alert.ts'
import { isApp, worker } from './service-worker.ts'

/** Brings the app to what a clicked notification is about. The page itself finds the way there. */
export async function openNotice(data: unknown): Promise<void> {
  if (!isObject(data) || !isScope(data.scope) || !isNonEmptyLine(data.accountId, 1024)) return
  const { scope, accountId } = data
  const reminder = calendarNoticeOf(data, scope, [accountId])
  const notice = reminder ?? mailNoticeOf(data, scope, [accountId])
  if (!notice && data.kind !== 'inbox') return
  const windows = await worker.clients.matchAll({ type: 'window', includeUncontrolled: true })
  const open = windows.find(({ url }) => isApp(url))
  const app = worker.registration.scope
  if (!open) {
    const hash = notice ? `#tavro-notice=${encodeURIComponent(JSON.stringify(notice))}` : ''
    await worker.clients.openWindow(app + hash)
    return
  }
  if (notice) open.postMessage({ ...notice, type: reminder ? 'tavro-open-calendar' : 'tavro-open-mail' })
  await open.focus()
}
