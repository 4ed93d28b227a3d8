import { errorMessage } from '../../lib/error-message.ts'
import type { NoticeAnchor, Undo } from '../../workspace/notices.ts'
import { changeMessages } from './change-queue.ts'
import type { StoreCore } from './core.ts'
import type { UndoChange } from './mail-controller.ts'
import { viewKey } from './view.ts'

const changesToUndo = new WeakMap<Undo, UndoChange[]>()

/** Offers to undo these changes. */
export function recordUndo(core: StoreCore, text: string, changes: UndoChange[], anchor: NoticeAnchor): void {
  const undo = { text, run: () => undoChanges(core, changes) }
  changesToUndo.set(undo, changes)
  core.workspace.notices.offerUndo(undo, anchor)
}

/** The changes that the current undo notice would undo. */
export function undoable({ workspace }: StoreCore): UndoChange[] {
  const { undo } = workspace.notices.state
  return (undo && changesToUndo.get(undo)) ?? []
}

/** Undoes changes, the topmost row first, so that each returns to its position. Those that fail can be undone again. */
async function undoChanges(core: StoreCore, done: UndoChange[]): Promise<void> {
  const { notices } = core.workspace
  const undo = async () => {
    const changes = done.toSorted((one, other) => one.index - other.index)
    const results = await Promise.all(
      changes.map(async (undone) => {
        const [outcome] = await changeMessages(core, [undone.item], () => undone.inverse, { undone })
        return { undone, ...outcome }
      }),
    )
    // An earlier attempt has succeeded, but its response never arrived. Also load what it has restored further down.
    const isRepeated = results.some(({ result }) => result?.unchanged)
    // At IMAP providers, the messages can have new ids in the folder that they leave.
    const isElsewhere = changes.some(({ view }) => view !== viewKey(core.state))
    if (isRepeated || isElsewhere) core.list.sync()
    const failed = results.filter(({ error }) => error)
    const { anchor } = notices.state
    if (failed.length === 0) return notices.notify('Undone.', anchor)
    const remaining = failed.map((one) => one.undone)
    recordUndo(core, `${failed.length} changes still need undo.`, remaining, anchor)
    const reason = errorMessage(failed[0]?.error, 'Undo could not be confirmed.')
    throw new Error(`${changes.length - failed.length} of ${changes.length} changes undone. ${reason}`)
  }
  // The error is shown.
  await core.workspace.attempt(undo).catch(() => {})
}
