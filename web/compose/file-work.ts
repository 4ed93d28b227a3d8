import { messageOf } from '../lib/message-of.ts'
import { type Composer, type FileState, type FileWork, isLocked } from './composer.ts'

export function setFiles(composer: Composer, changes: Partial<FileState>): void {
  composer.set({ files: { ...composer.state.files, ...changes } })
}

/** A save whose outcome was lost knows its files: none may come or go until it is settled. */
export function isSaveOpen({ state: { record, busy } }: Composer): boolean {
  return !busy && record?.save.request !== undefined
}

/** Whether images, signatures and formatting have to wait. */
export function isBlocked(composer: Composer): boolean {
  return isLocked(composer.state) || isSaveOpen(composer) || composer.state.files.work !== null
}

/** One piece of file work at a time, which the user can cancel. It excludes saves, and they exclude it. */
export async function doFileWork(
  composer: Composer,
  status: string,
  words: { cancelled: string; failed: string },
  run: (signal: AbortSignal) => Promise<void>,
): Promise<void> {
  const cancel = new AbortController()
  setFiles(composer, { error: '', work: { status, cancel: () => cancel.abort() } })
  try {
    await composer.outcome(run(AbortSignal.any([cancel.signal, composer.opening])))
    setFiles(composer, { work: null })
  } catch (error) {
    const reason = cancel.signal.aborted ? words.cancelled : messageOf(error, words.failed)
    setFiles(composer, { work: null, error: reason })
  }
}

export function showWork(composer: Composer, changes: Partial<FileWork>): void {
  const { work } = composer.state.files
  if (work) setFiles(composer, { work: { ...work, ...changes } })
}
