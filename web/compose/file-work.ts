import { errorMessage } from '../lib/error-message.ts'
import { type Composer, type FileState, type FileWork, isLocked } from './composer.ts'

export function setFiles(composer: Composer, changes: Partial<FileState>): void {
  const { files } = composer.state
  composer.set({ files: { ...files, ...changes, errorCount: files.errorCount + (changes.error ? 1 : 0) } })
}

/** Whether the outcome of a save is unknown. Until it is, no attachments may be added or removed. */
export function isSaveOpen({ state: { record, busy } }: Composer): boolean {
  return !busy && record?.save.request !== undefined
}

/** Whether images, signatures and formatting can't be changed now. */
export function isBlocked(composer: Composer): boolean {
  return isLocked(composer.state) || isSaveOpen(composer) || composer.state.files.work !== null
}

/**
 * Whether an image or a signature is being inserted. The draft can't be saved meanwhile, but it can during uploads: with
 * a slow connection, people write for minutes until a photo is attached.
 */
export function isTextChanging({ state: { files } }: Composer): boolean {
  return files.work !== null && !files.work.progress
}

/** Runs a file operation that the user can cancel. Only one runs at a time, and none starts during a save. */
export async function doFileWork(
  composer: Composer,
  status: string,
  texts: { canceled: string; failed: string },
  run: (signal: AbortSignal) => Promise<void>,
): Promise<void> {
  const cancel = new AbortController()
  setFiles(composer, { error: '', work: { status, cancel: () => cancel.abort() } })
  try {
    await composer.whileOpen(run(AbortSignal.any([cancel.signal, composer.signal])))
    setFiles(composer, { work: null })
  } catch (error) {
    const reason = cancel.signal.aborted ? texts.canceled : errorMessage(error, texts.failed)
    setFiles(composer, { work: null, error: reason })
  }
}

export function showWork(composer: Composer, changes: Partial<FileWork>): void {
  const { work } = composer.state.files
  if (work) setFiles(composer, { work: { ...work, ...changes } })
}
