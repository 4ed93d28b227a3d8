import { isDesktopShell } from './desktop-shell.ts'

export const DOWNLOAD_STARTED = `Download started. Progress and cancellation are ${downloadLocation()}.`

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

/** Passes a file to the browser's download manager. */
export function startDownload({ name, url }: Download): void {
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
