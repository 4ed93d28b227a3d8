import type { SampleSource } from '../api/source.ts'
import { createSampleSource } from '../mail/sample/sample-source.ts'
import { keepSampleTextsInMemory } from '../workspace/sample-texts.ts'

/** A sample mailbox that shows nothing of what was written in another one, and leaves nothing on the device. */
export function createReviewSource(): SampleSource {
  keepSampleTextsInMemory()
  return createSampleSource()
}
