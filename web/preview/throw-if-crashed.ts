import { hasCrashed } from '../lib/crash-detection.ts'

/** Throws if this file has crashed the page before. The user can then decide to open it anyway. */
export async function throwIfCrashed(crashId: string | undefined): Promise<void> {
  if (crashId && (await hasCrashed(crashId))) throw new Error('Tavro stopped working when this file was last opened.')
}
