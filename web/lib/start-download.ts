import { isDesktopShell } from './desktop-shell.ts'

export const DOWNLOAD_STARTED = `Download started. Progress and cancellation are ${downloadLocation()}.`

/** Many people double-click everything, some of them slowly. */
const DOUBLE_CLICK_MS = 1000

/** By then the browser has long read the file. */
const URL_LIFETIME_MS = 60_000

export interface Download {
  name: string
  url: string
}

/** Returns where users can see the progress of a download and cancel it. */
export function downloadLocation(browserLocation = 'in your download manager'): string {
  return isDesktopShell() ? 'below the page' : browserLocation
}

let lastDownload = { url: '', time: 0 }

/** Passes a file to the browser's download manager. A double click downloads it only once. */
export function startDownload({ name, url }: Download): void {
  const time = performance.now()
  if (url === lastDownload.url && time - lastDownload.time < DOUBLE_CLICK_MS) return
  lastDownload = { url, time }
  const link = document.createElement('a')
  link.href = url
  link.download = name.normalize()
  document.body.append(link)
  link.click()
  link.remove()
}

/** Downloads a file that the page has in memory. */
export function downloadBlob(name: string, blob: Blob): void {
  const url = URL.createObjectURL(blob)
  startDownload({ name, url })
  setTimeout(() => URL.revokeObjectURL(url), URL_LIFETIME_MS)
}
