/**
 * Colors for the calendar picker, in lowercase because the picker compares them with lowercased
 * values.
 */
export const NEW_CALENDAR_COLOR = '#9cccf1'

export const CALENDAR_COLOR_PRESETS: readonly [name: string, color: string][] = [
  ['Sky', NEW_CALENDAR_COLOR],
  ['Orange', '#f5a366'],
  ['Mint', '#9bcfbb'],
  ['Rose', '#e9a2b1'],
  ['Violet', '#b5acf0'],
  ['White', '#ffffff'],
  ['Gold', '#dcc77e'],
]
