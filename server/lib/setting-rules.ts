import { type JsonObject, object, text } from '../../shared/lib/json.ts'

/** What a setting must be: its test, and the words that follow "must be" for one that fails it. */
export type SettingRule = readonly [passes: (value: unknown) => boolean, words: string]

export const FLAG: SettingRule = [(value) => typeof value === 'boolean', 'true or false, without quotation marks']
export const TEXT: SettingRule = [(value) => text(value), 'text']
export const OBJECT: SettingRule = [object, 'an object in braces']
export const TEXTS: SettingRule = [
  (value) => Array.isArray(value) && value.every((entry) => typeof entry === 'string'),
  'a list of texts',
]

/** Names the first setting that is unknown: a misspelt one would switch something off in silence. */
export function checkNames(settings: JsonObject, known: readonly string[]): void {
  const unknown = Object.keys(settings).find((name) => !known.includes(name))
  if (unknown !== undefined) throw new Error(`"${unknown}" is no setting here; known are ${known.join(', ')}`)
}

/** Names the first setting that is unknown or of the wrong kind. */
export function checkSettings(settings: JsonObject, rules: Readonly<Record<string, SettingRule>>): void {
  checkNames(settings, Object.keys(rules))
  for (const [name, value] of Object.entries(settings)) {
    const [passes, words] = rules[name]!
    if (value !== undefined && !passes(value)) throw new Error(`${name} must be ${words}`)
  }
}

/** Says in the message of whatever fails which part of the configuration it is about. */
export function about<T>(subject: string, check: () => T): T {
  try {
    return check()
  } catch (error) {
    throw new Error(`${subject}: ${(error as Error).message}`)
  }
}
