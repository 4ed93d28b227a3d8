import { isDesktopShell } from './desktop-shell.ts'

export const DOWNLOAD_STARTED = `Download started. Progress and cancellation are ${downloadLocation()}.`

/** The browser has taken the file long before. */
const URL_LIFETIME_MS = 60_000

export interface Download {
  name: string
  url: string
}

/** Where people see how far a download is, and cancel it. */
export function downloadLocation(browserLocation = 'in your download manager'): string {
  return isDesktopShell() ? 'below the page' : browserLocation
}

/** Hands a file over to the browser's own download manager. */
export function startDownload({ name, url }: Download): void {
  const link = document.createElement('a')
  link.href = url
  link.download = name
  document.body.append(link)
  link.click()
  link.remove()
}

/** The same for a file that the page holds. */
export function downloadBlob(name: string, blob: Blob): void {
  const url = URL.createObjectURL(blob)
  startDownload({ name, url })
  setTimeout(() => URL.revokeObjectURL(url), URL_LIFETIME_MS)
}
