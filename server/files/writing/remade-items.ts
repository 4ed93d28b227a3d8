import { ShortMemory } from '../../jmap/sign-in-memory.ts'
import { contentRevision, type FileNode, fileRevision } from '../file-node.ts'
import type { FilesJmap } from '../files-jmap.ts'
import type { FileChange, Reviewed } from './file-change.ts'

/** Milliseconds: so long does an upload wait for somebody to go on with it. */
const KEPT = 24 * 60 * 60_000
const MOST_KEPT = 20_000

interface Successor extends Reviewed {
  /** Of the old item, with the same contents. */
  before: string[]
}

/**
 * Where items are that moves have made anew. Others may still be at work with the old ids: their uploads are on their way to such
 * a folder, or to take the place of what such a file holds. The mail server tells what each of them may do there.
 */
const successors = new ShortMemory<Successor>({ lifetime: KEPT, most: MOST_KEPT })

export function noteRemade(files: FilesJmap, old: FileNode, now: FileNode): void {
  const before = [fileRevision(old), contentRevision(old)]
  successors.set(keyOf(files, old.id), { id: now.id, revision: contentRevision(now), before })
}

/** The id that an item has now. */
export function idNow<Id extends string | null>(files: FilesJmap, id: Id): Id | string {
  const successor = id === null ? undefined : successors.get(keyOf(files, id))
  return successor ? idNow(files, successor.id) : id
}

/** A file as it is called now, with the revision of its contents where that is what was reviewed. */
export function reviewedNow<Item extends Reviewed>(files: FilesJmap, item: Item): Item {
  const successor = successors.get(keyOf(files, item.id))
  if (!successor) return item
  const revision = successor.before.includes(item.revision) ? successor.revision : item.revision
  return reviewedNow(files, { ...item, id: successor.id, revision })
}

/** An upload that was meant for an earlier place. */
export function uploadNow(files: FilesJmap, upload: FileChange & { kind: 'upload' | 'replace' }): FileChange {
  const placed = { ...upload, parentId: idNow(files, upload.parentId) }
  return placed.kind === 'replace' ? reviewedNow(files, placed) : placed
}

function keyOf({ address }: FilesJmap, id: string): string {
  return JSON.stringify([address.serverUrl, address.accountId, id])
}
