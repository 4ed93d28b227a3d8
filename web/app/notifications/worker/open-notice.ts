import { isNonEmptyLine, isObject } from '../../../../shared/lib/json.ts'
import { calendarNoticeOf } from '../../../api/reminder-notices.ts'
import { mailNoticeOf } from '../mail-notice.ts'
import { isScope } from './push-alert.ts'
import { isApp, worker } from './service-worker.ts'

/** Opens or focuses the app when a notification is clicked. The page then opens the item. */
export async function openNotice(data: unknown): Promise<void> {
  // General notifications, such as "Open Tavro to check for new mail.", have none.
  if (data === null) return openApp()
  if (!isObject(data) || !isScope(data.scope) || !isNonEmptyLine(data.accountId, 1024)) return
  const { scope, accountId } = data
  const reminder = calendarNoticeOf(data, scope, [accountId])
  const notice = reminder ?? mailNoticeOf(data, scope, [accountId])
  if (!notice && data.kind !== 'inbox') return
  await openApp(notice, reminder ? 'tavro-open-calendar' : 'tavro-open-mail')
}

async function openApp(notice: object | null = null, type = ''): Promise<void> {
  const windows = await worker.clients.matchAll({ type: 'window', includeUncontrolled: true })
  const existingWindow = windows.find(({ url }) => isApp(url))
  const appUrl = worker.registration.scope
  if (!existingWindow) {
    const hash = notice ? `#tavro-notice=${encodeURIComponent(JSON.stringify(notice))}` : ''
    await worker.clients.openWindow(appUrl + hash)
    return
  }
  if (notice) existingWindow.postMessage({ ...notice, type })
  await existingWindow.focus()
}
