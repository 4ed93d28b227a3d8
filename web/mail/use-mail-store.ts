/*
 * Creates a mail store once per mount, and ties the page markers, the keyboard shortcuts and the
 * store's own start to that mount.
 */
import { useEffect, useLayoutEffect, useState } from 'react'
import type { Workspace } from '../workspace/workspace.ts'
import { mailKeyboardShortcuts } from './keyboard.ts'
import { markPage } from './page-markers.ts'
import { createMailStore, type MailStore } from './store/mail-store.ts'
import { storePage } from './store/store-page.ts'

/** The one mail store of a mounted workspace. */
export function useMailStore(workspace: Workspace): MailStore {
  const [store] = useState(() => createMailStore(workspace, storePage))
  // Marks the page once before the first paint, without waiting for a change of the store.
  useLayoutEffect(() => {
    const mark = () => markPage(store.read())
    mark()
    return store.subscribe(mark)
  }, [store])
  useEffect(() => mailKeyboardShortcuts(workspace, store.read), [workspace, store])
  useEffect(() => store.start(), [store])
  return store
}
