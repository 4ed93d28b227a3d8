/**
 * When somebody's account is deleted, Stalwart keeps it in the access lists of what was shared with them. But it
 * rejects each change to such a list, and each new file that inherits one.
 */
import { isObject, type JsonObject, objectOf } from '../../shared/lib/json.ts'
import { escapePointer } from '../../shared/lib/json-pointer.ts'

/** Returns the id of the deleted account for which a write was rejected, if that is what the `SetError` says. */
export function deletedAccountIn(setError: unknown): string | undefined {
  const { type, description } = objectOf(setError)
  if (type !== 'invalidProperties') return undefined
  return /^Account id (\S+) is invalid\.$/.exec(String(description))?.[1]
}

/**
 * Extends a change of an access list, so that it also removes an account. Returns undefined if the change isn't about
 * access, or itself concerns this account.
 */
export function withoutAccess(patch: JsonObject, accountId: string): JsonObject | undefined {
  const { shareWith } = patch
  if (isObject(shareWith)) {
    const { [accountId]: removed, ...others } = shareWith
    return removed === undefined ? undefined : { ...patch, shareWith: others }
  }
  const entry = `shareWith/${escapePointer(accountId)}`
  const paths = Object.keys(patch)
  const isAboutOthers =
    paths.some((path) => path.startsWith('shareWith/')) && !paths.some((path) => `${path}/`.startsWith(`${entry}/`))
  return isAboutOthers ? { ...patch, [entry]: null } : undefined
}
