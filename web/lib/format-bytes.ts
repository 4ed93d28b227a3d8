const UNITS = ['bytes', 'KB', 'MB', 'GB', 'TB']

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
