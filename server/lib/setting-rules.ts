import { isNonEmptyString, isObject, type JsonObject } from '../../shared/lib/json.ts'

/** Checks the value of a setting. The description completes the error message "… must be". */
export type SettingRule = readonly [isValid: (value: unknown) => boolean, description: string]

export const BOOLEAN: SettingRule = [(value) => typeof value === 'boolean', 'true or false, without quotation marks']
export const STRING: SettingRule = [(value) => isNonEmptyString(value), 'text']
export const OBJECT: SettingRule = [isObject, 'an object in braces']
export const STRINGS: SettingRule = [
  (value) => Array.isArray(value) && value.every((entry) => typeof entry === 'string'),
  'a list of texts',
]

/** Rejects unknown settings, since a misspelled one would have no effect. */
export function checkSettingNames(settings: JsonObject, allowed: readonly string[]): void {
  const unknown = Object.keys(settings).find((name) => !allowed.includes(name))
  if (unknown !== undefined) throw new Error(`unknown setting "${unknown}". Known settings: ${allowed.join(', ')}`)
}

/** Throws an error about the first setting that is unknown or has an invalid value. */
export function checkSettings(settings: JsonObject, rules: Readonly<Record<string, SettingRule>>): void {
  checkSettingNames(settings, Object.keys(rules))
  for (const [name, value] of Object.entries(settings)) {
    const [isValid, description] = rules[name]!
    if (value !== undefined && !isValid(value)) throw new Error(`${name} must be ${description}`)
  }
}

/** Runs a check of a part of the configuration, and names that part in the error messages. */
export function withSubject<T>(subject: string, check: () => T): T {
  try {
    return check()
  } catch (error) {
    throw new Error(`${subject}: ${(error as Error).message}`)
  }
}
