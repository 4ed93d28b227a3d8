/*
 * Keeps one mail store for as long as the provider is mounted, and ties the layout classes, the
 * keyboard shortcuts and the store's start to it.
 */
import { type ReactNode, useEffect, useLayoutEffect, useState } from 'react'
import { useWorkspace } from '../workspace/use-workspace.ts'
import { mailKeyboardShortcuts } from './keyboard.ts'
import { setLayoutClasses } from './page-markers.ts'
import { createMailStore } from './store/mail-store.ts'
import { storePage } from './store/store-page.ts'
import { MailControllerContext } from './use-mail.ts'

/** Provides the mail store to everything inside it. */
export function MailProvider({ children }: { children: ReactNode }) {
  const workspace = useWorkspace()
  // The state keeps the first store, so another `workspace` later does not replace it.
  const [store] = useState(() => createMailStore(workspace, storePage))
  // A layout effect runs before the browser paints, so the classes are set in time.
  useLayoutEffect(() => {
    const update = () => setLayoutClasses(store.read())
    update()
    return store.subscribe(update)
  }, [store])
  useEffect(() => mailKeyboardShortcuts(workspace, store.read), [workspace, store])
  useEffect(() => store.start(), [store])
  return <MailControllerContext value={store}>{children}</MailControllerContext>
}
