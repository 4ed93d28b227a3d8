export interface PendingMove {
  path: string
  uids: readonly number[]
  destination: string
  /** The copies have this UID or higher ones. */
  firstCopyUid: number | undefined
}

/** What a lost connection has left unfinished, for the next one to complete. */
export class Unfinished {
  /** Messages of other programs from which the flag \Deleted was removed for a moment, by folder. */
  readonly removedDeletedFlags = new Map<string, number[]>()
  /** Messages that were copied, but whose originals have not been deleted yet. */
  readonly pendingMoves = new Set<PendingMove>()
}
