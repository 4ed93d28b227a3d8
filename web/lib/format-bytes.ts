const UNITS = ['bytes', 'KB', 'MB', 'GB', 'TB']

/** Uses units of 1000 bytes. */
export function formatBytes(count: number): string {
  let value = count
  let unit = 0
  while (value >= 1_000 && unit < UNITS.length - 1) {
    value /= 1_000
    unit += 1
  }
  const text = value >= 100 || Number.isInteger(value) ? Math.round(value) : value.toFixed(1)
  return `${text} ${UNITS[unit]}`
}

/** Uses units of 1024 bytes, like the upload limits. */
export function formatFileSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`
  return bytes < 1_048_576 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1_048_576).toFixed(1)} MB`
}

/** For lists of files. Rounds up to full kilobytes. */
export function formatKilobytes(bytes: number): string {
  return `${Math.ceil(bytes / 1024)} KB`
}
