/*
 * Creates the composer for a writing session and provides it to everything below. While the
 * composer is open, it shows either the full dialog or, when the session is hidden, the sending
 * bar.
 */
import { useEffect, useState } from 'react'
import { useStore } from '../lib/use-store.ts'
import { ComposerDialog } from './ComposerDialog.tsx'
import { createComposer } from './create-composer.ts'
import { warnOfUnsavedDrafts } from './in-tab-drafts.ts'
import { SendingBar } from './SendingBar.tsx'
import { ComposerContext } from './use-composer.ts'
import type { Writing } from './writing.ts'
import './composer.css'

/** The composer of a signed-in mailbox. */
export function LiveComposer({ writing }: { writing: Writing }) {
  const [composer] = useState(() => createComposer(writing))
  const open = useStore(composer, (state) => state.open)
  const isHidden = useStore(writing, (state) => state.isHidden)
  useEffect(() => {
    // Never removed, because drafts can wait here after their session has ended.
    window.addEventListener('beforeunload', warnOfUnsavedDrafts)
    // Starting belongs in the effect and not in the initializer, so that React can run the
    // returned cleanup on unmount.
    return composer.start()
  }, [composer])
  return <ComposerContext value={composer}>{open && (isHidden ? <SendingBar /> : <ComposerDialog />)}</ComposerContext>
}
