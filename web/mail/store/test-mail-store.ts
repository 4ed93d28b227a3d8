import { onTestFinished } from 'vitest'
import type { MailSource } from '../../api/source.ts'
import { type TestClock, testEnvironment } from '../../lib/test-clock.ts'
import { Workspace } from '../../workspace/workspace.ts'
import { createMailStore } from './mail-store.ts'

/** Creates a mail store for tests, with a page that isn't visible. */
export function openMailStore(source: MailSource, clock: TestClock) {
  const workspace = new Workspace(source, testEnvironment(clock))
  const keepFocus = (change: () => void) => change()
  const acts = { focusRow: () => {}, forgetCrash: () => {} }
  const page = { ...workspace.environment, ...acts, onPreferences: () => () => {}, keepFocus }
  const store = createMailStore(workspace, page)
  onTestFinished(workspace.start())
  onTestFinished(store.start())
  return { workspace, store }
}
