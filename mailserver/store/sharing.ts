import { invalidProperties } from '../../server/jmap-host/errors.ts'
import { isObject } from '../../shared/lib/json.ts'

export type Rights<Right extends string> = Record<Right, boolean>

/** Who may do what with a shared object, by account id. */
export type Shares<Right extends string> = Map<string, Rights<Right>>

const MOST_SHAREES = 10

export function allRights<Right extends string>(names: readonly Right[], value = true): Rights<Right> {
  return Object.fromEntries(names.map((name) => [name, value])) as Rights<Right>
}

/** The shares after a write to `shareWith`, to `shareWith/ID` or to `shareWith/ID/right`. */
export function patchedShares<Right extends string>(
  shares: Shares<Right>,
  [sharee, right]: string[],
  value: unknown,
  names: readonly Right[],
): Shares<Right> {
  const rights = (given: unknown, before = allRights(names, false)): Rights<Right> => {
    const map = given ?? {}
    if (!isObject(map) || !Object.entries(map).every(([name, is]) => names.includes(name as Right) && isTruth(is))) {
      throw invalidProperties('Unknown rights.', 'shareWith')
    }
    return { ...before, ...map }
  }
  const patched: Shares<Right> = new Map(sharee === undefined ? [] : shares)
  if (sharee === undefined) {
    if (value !== null && !isObject(value)) throw invalidProperties('Not a map of rights.', 'shareWith')
    for (const [id, given] of Object.entries(value ?? {})) patched.set(id, rights(given))
  } else {
    patched.set(sharee, right === undefined ? rights(value) : rights({ [right]: value ?? false }, shares.get(sharee)))
  }
  for (const [id, given] of patched) if (!Object.values(given).includes(true)) patched.delete(id)
  if (patched.size > MOST_SHAREES) {
    throw invalidProperties(`Maximum number of shares per item exceeded (max: ${MOST_SHAREES})`)
  }
  return patched
}

const isTruth = (value: unknown) => typeof value === 'boolean'
