import { trueKeys } from '../../shared/lib/json.ts'
import type { Access } from './file-change.ts'

/** By principal id, the rights that a person loses and gets when the access to an item changes. */
export type AccessDiff = Record<string, { lost: string[]; given: string[] }>

export function accessDiff(before: Access, after: Access): AccessDiff {
  const people = new Set([...Object.keys(before), ...Object.keys(after)])
  const changes = Array.from(people, (person): [string, AccessDiff[string]] => {
    const oldRights = new Set(trueKeys(before[person]))
    const newRights = new Set(trueKeys(after[person]))
    const isNewReader = newRights.has('mayRead') && !oldRights.has('mayRead')
    return [
      person,
      {
        lost: [...oldRights.difference(newRights)],
        given: [...(isNewReader ? newRights : newRights.difference(oldRights))],
      },
    ]
  })
  return Object.fromEntries(changes.filter(([, { lost, given }]) => lost.length + given.length > 0))
}

/** Returns only the rights that people lose. */
export function onlyRemovals(diff: AccessDiff): AccessDiff {
  const losses = Object.entries(diff).filter(([, { lost }]) => lost.length > 0)
  return Object.fromEntries(losses.map(([person, { lost }]) => [person, { lost, given: [] }]))
}

/**
 * Returns the access to an item after the access to a folder above it has changed. People who can newly read that
 * folder can also read everything in it, and people who no longer can lose access to its contents. Other rights only
 * change for people who can read the item. So if somebody's access to it was removed earlier, that stays so.
 *
 * For a file, `folder` is the access to its parent folder, since everyone who can read that can also read the file.
 */
export function applyAccessDiff(access: Access, diff: AccessDiff, folder?: Access): Access {
  const changed = { ...access }
  for (const [person, { lost, given }] of Object.entries(diff)) {
    const currentRights = access[person] ?? (folder?.[person]?.mayRead === true ? { mayRead: true } : {})
    const canRead = currentRights.mayRead === true || given.includes('mayRead')
    const rights = { ...currentRights, ...withValue(lost, false), ...withValue(canRead ? given : [], true) }
    // People who may only read the file don't need an entry, since they have one for its folder.
    const needsEntry = (right: string) => right !== 'mayRead' || !folder || access[person] !== undefined
    if (!lost.includes('mayRead') && trueKeys(rights).some(needsEntry)) changed[person] = rights
    else delete changed[person]
  }
  return changed
}

function withValue(rights: string[], value: boolean): Record<string, boolean> {
  return Object.fromEntries(rights.map((right) => [right, value]))
}
