import { useEffect, useLayoutEffect, useState } from 'react'
import type { MailSource } from '../api/source.ts'
import { mailKeyboardShortcuts } from './keyboard.ts'
import { markPage } from './page-markers.ts'
import type { StorePage } from './store/core.ts'
import { createMailStore, type MailStore } from './store/mail-store.ts'
import { forgetTakenSection, takenSection } from './taken-section.ts'

/** The one mail store of a mounted workspace. It outlives a new sign-in, which brings another source. */
export function useMailStore(source: MailSource, page: StorePage): MailStore {
  const [store] = useState(() => createMailStore(source, page, takenSection()))
  useLayoutEffect(() => store.connect(source), [store, source])
  useLayoutEffect(() => {
    const mark = () => markPage(store.read())
    mark()
    return store.subscribe(mark)
  }, [store])
  useEffect(() => {
    if (source.mode === 'live') forgetTakenSection()
  }, [source])
  useEffect(() => mailKeyboardShortcuts(store.read), [store])
  useEffect(() => store.start(), [store])
  return store
}
