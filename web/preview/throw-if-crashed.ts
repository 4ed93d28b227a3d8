import { hasCrashed } from '../lib/crash-detection.ts'

/** What has brought the page down waits until somebody asks for it again. */
export async function throwIfCrashed(mark: string | undefined): Promise<void> {
  if (mark && (await hasCrashed(mark))) throw new Error('Tavro stopped working when this file was last opened.')
}
