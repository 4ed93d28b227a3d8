import { onTestFinished } from 'vitest'
import type { MailSource } from '../../api/source.ts'
import { type TestClock, testSurroundings } from '../../lib/test-clock.ts'
import { Workspace } from '../../workspace/workspace.ts'
import { createMailStore } from './mail-store.ts'

/** The mail store of a page that nobody looks at. */
export function openMailStore(source: MailSource, clock: TestClock) {
  const workspace = new Workspace(source, testSurroundings(clock))
  const keepPlace = (change: () => void) => change()
  const acts = { focusRow: () => {}, forgetCrash: () => {} }
  const page = { ...workspace.surroundings, ...acts, onPreferences: () => () => {}, keepPlace }
  const store = createMailStore(workspace, page)
  onTestFinished(workspace.start())
  onTestFinished(store.start())
  return { workspace, store }
}
