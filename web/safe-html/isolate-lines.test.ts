/*
 * Checks that `isolateLines` wraps successive left-to-right lines in a single `bdi` and returns a
 * text without Hebrew or Arabic letters in one piece.
 */
import { expect, test } from 'vitest'
import { isolateLines } from './isolate-lines.tsx'

test('isolates left-to-right lines of Hebrew text together, and leaves English text as it is', () => {
  const numbers = `(Zoom) קישור${'\n12 34'.repeat(100_000)}`
  const isolated = { type: 'bdi', props: { dir: 'ltr', children: numbers } }
  expect(isolateLines(`שלום\n${numbers}\nתודה\n`)).toMatchObject(['שלום\n', isolated, '\nתודה\n'])
  expect(isolateLines('Report\n12 34')).toEqual(['Report\n12 34'])
})
