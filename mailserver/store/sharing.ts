/*
 * Represents who may do what with an object as a map from account id to named boolean rights, and
 * applies requested changes to it. `patchShares` builds a new map and leaves the given one as it
 * was. It doesn't look at accounts, so `checkSharees` has to test the ids. Both throw
 * `invalidProperties` for input they reject.
 */
import { invalidProperties } from '../../server/jmap-host/errors.ts'
import { isObject } from '../../shared/lib/json.ts'
import type { Store } from './store.ts'

export type Rights<Right extends string> = Record<Right, boolean>

/** The rights of other users to an object, by account id. */
export type Shares<Right extends string> = Map<string, Rights<Right>>

const MAX_SHAREES = 10

export function allRights<Right extends string>(names: readonly Right[], value = true): Rights<Right> {
  return Object.fromEntries(names.map((name) => [name, value])) as Rights<Right>
}

/** Returns the shares after a change of `shareWith`, `shareWith/ID` or `shareWith/ID/right`. */
export function patchShares<Right extends string>(
  shares: Shares<Right>,
  [sharee, right]: string[],
  value: unknown,
  names: readonly Right[],
): Shares<Right> {
  // Rights that the input doesn't name keep their value from `before`, which is all false unless
  // the caller passes the current rights. Null changes nothing.
  const parseRights = (input: unknown, before = allRights(names, false)): Rights<Right> => {
    const changes = input ?? {}
    if (
      !isObject(changes) ||
      !Object.entries(changes).every(([name, isGranted]) => names.includes(name as Right) && isBoolean(isGranted))
    ) {
      throw invalidProperties('Unknown rights.', 'shareWith')
    }
    return { ...before, ...changes }
  }
  // Without a sharee the whole map is replaced, so it starts empty. Otherwise the other sharees
  // are kept.
  const patched: Shares<Right> = new Map(sharee === undefined ? [] : shares)
  if (sharee === undefined) {
    if (value !== null && !isObject(value)) throw invalidProperties('Not a map of rights.', 'shareWith')
    for (const [id, sharedRights] of Object.entries(value ?? {})) patched.set(id, parseRights(sharedRights))
  } else {
    // Setting one right keeps the sharee's others, and null revokes it. A new sharee starts with
    // all rights false.
    patched.set(
      sharee,
      right === undefined ? parseRights(value) : parseRights({ [right]: value ?? false }, shares.get(sharee)),
    )
  }
  // This comes before the count, so an entry without a granted right doesn't use up one of the
  // allowed shares.
  for (const [id, sharedRights] of patched) if (!Object.values(sharedRights).includes(true)) patched.delete(id)
  if (patched.size > MAX_SHAREES) {
    throw invalidProperties(`Maximum number of shares per item exceeded (max: ${MAX_SHAREES})`)
  }
  return patched
}

/** Rejects a list with the owner or with a deleted account, even if that was already in it. */
export function checkSharees(shares: Shares<string>, store: Pick<Store, 'account'>, ownerId: string): void {
  const invalidId = [...shares.keys()].find((id) => !store.account(id) || id === ownerId)
  if (invalidId !== undefined) throw invalidProperties(`Account id ${invalidId} is invalid.`)
}

const isBoolean = (value: unknown) => typeof value === 'boolean'
