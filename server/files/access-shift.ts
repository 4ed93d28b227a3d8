import { trueKeys } from '../../shared/lib/json.ts'
import type { Access } from './file-change.ts'

/** What people lose and what they are given, where the access to a folder changes. */
export type AccessShift = Record<string, { lost: string[]; given: string[] }>

export function accessShift(before: Access, after: Access): AccessShift {
  const people = new Set([...Object.keys(before), ...Object.keys(after)])
  const changes = Array.from(people, (person): [string, AccessShift[string]] => {
    const had = new Set(trueKeys(before[person]))
    const has = new Set(trueKeys(after[person]))
    const isNew = has.has('mayRead') && !had.has('mayRead')
    return [person, { lost: [...had.difference(has)], given: [...(isNew ? has : has.difference(had))] }]
  })
  return Object.fromEntries(changes.filter(([, { lost, given }]) => lost.length + given.length > 0))
}

/** The same without what it gives. */
export function takenBy(shift: AccessShift): AccessShift {
  const taken = Object.entries(shift).filter(([, { lost }]) => lost.length > 0)
  return Object.fromEntries(taken.map(([person, { lost }]) => [person, { lost, given: [] }]))
}

/**
 * The access to something in a folder after a change of that folder's own. Whoever comes to read the folder gets all that lies
 * in it, and whoever no longer may loses it. Further rights reach what the person can read: who was taken off something stays
 * off. `folder` is the access to the folder that a file lies in, and opens it to readers; what is a folder has none.
 */
export function accessWithin(access: Access, shift: AccessShift, folder?: Access): Access {
  const changed = { ...access }
  for (const [person, { lost, given }] of Object.entries(shift)) {
    const held = access[person] ?? (folder?.[person]?.mayRead === true ? { mayRead: true } : {})
    const isOpen = held.mayRead === true || given.includes('mayRead')
    const rights = { ...held, ...valued(lost, false), ...valued(isOpen ? given : [], true) }
    // Who may only read needs no entry on files: that on their folder is enough.
    const counts = (right: string) => right !== 'mayRead' || !folder || access[person] !== undefined
    if (!lost.includes('mayRead') && trueKeys(rights).some(counts)) changed[person] = rights
    else delete changed[person]
  }
  return changed
}

function valued(rights: string[], value: boolean): Record<string, boolean> {
  return Object.fromEntries(rights.map((right) => [right, value]))
}
