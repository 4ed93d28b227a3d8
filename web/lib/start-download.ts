export const DOWNLOAD_STARTED = 'Download started. Progress and cancellation are in your download manager.'

/** Hands a file over to the browser's own download manager. */
export function startDownload({ name, url }: { name: string; url: string }): void {
  const link = document.createElement('a')
  link.href = url
  link.download = name
  document.body.append(link)
  link.click()
  link.remove()
}
