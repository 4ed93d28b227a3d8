/*
 * Turns forecast wording into an emoji and Fahrenheit values into short display text. The emoji
 * comes from an ordered keyword table whose last rule matches everything.
 */
import type { TemperatureUnit } from './weather-location.ts'

interface Rule {
  keywords: string[]
  day: string
  night?: string
}

/**
 * U+FE0F asks for the colored emoji form of the character before it.
 */
const GLYPH = '\uFE0F'
/** The first match is used. */
const SKIES: Rule[] = [
  { keywords: ['thunder'], day: `\u26C8${GLYPH}` },
  { keywords: ['snow', 'sleet', 'ice', 'flurr', 'wintry', 'blizzard'], day: `\u{1F328}${GLYPH}` },
  { keywords: ['rain', 'shower', 'drizzle'], day: `\u{1F327}${GLYPH}` },
  { keywords: ['fog', 'haze', 'smoke', 'mist'], day: `\u{1F32B}${GLYPH}` },
  { keywords: ['partly', 'mostly sunny', 'mostly clear'], day: `\u{1F324}${GLYPH}`, night: `\u2601${GLYPH}` },
  { keywords: ['cloud', 'overcast'], day: `\u2601${GLYPH}` },
  { keywords: ['sunny', 'clear', 'fair'], day: `\u2600${GLYPH}`, night: '\u{1F319}' },
  { keywords: ['wind', 'breezy', 'blustery'], day: `\u{1F32C}${GLYPH}` },
  { keywords: [''], day: `\u{1F321}${GLYPH}` },
]

/** Returns an emoji for a forecast such as "Chance Rain Showers". */
export function weatherEmoji(forecast: string, daytime = true): string {
  const text = forecast.toLowerCase()
  // "Partly Cloudy" contains both "partly" and "cloud"; the earlier rule wins, giving U+1F324 by
  // day and U+2601 at night. The empty keyword is part of every string, so `find` can't return
  // undefined.
  const { day, night = day } = SKIES.find(({ keywords }) => keywords.some((keyword) => text.includes(keyword)))!
  return daytime ? day : night
}

/** Formats a temperature without the letter of its unit. */
export function formatTemperature(fahrenheit: number, unit: TemperatureUnit): string {
  // Converts before rounding: 50 °F becomes 18 * 5 / 9 = 10 °C.
  const degrees = unit === 'C' ? ((fahrenheit - 32) * 5) / 9 : fahrenheit
  // Avoids "-0°".
  return `${Math.round(degrees) || 0}°`
}
