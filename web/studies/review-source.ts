import type { SampleSource } from '../api/source.ts'
import { createSampleSource } from '../mail/sample/sample-source.ts'
import { keepSampleTextsInMemory } from '../workspace/sample-texts.ts'

/** Creates a sample mailbox without the texts written in other ones. Nothing is stored on the device. */
export function createReviewSource(): SampleSource {
  keepSampleTextsInMemory()
  return createSampleSource()
}
