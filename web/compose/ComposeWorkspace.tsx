/*
 * Decides whether a composer is on the screen, and which one: the live one for a live source,
 * otherwise the sample dialog. Both are loaded on first use.
 */
import { useEffect, useState } from 'react'
import { useStore } from '../lib/use-store.ts'
import { lazyPart } from '../ui/LazyPart.tsx'
import { useSource, useWorkspace } from '../workspace/use-workspace.ts'
import { Writing } from './writing.ts'

const LiveComposer = lazyPart(
  () => import('./LiveComposer.tsx').then((part) => part.LiveComposer),
  'Opening the composer...',
)

const SampleComposeDialog = lazyPart(
  () => import('./SampleComposeDialog.tsx').then((part) => part.SampleComposeDialog),
  'Opening the composer...',
)

/** Writes mail for all workspaces, above them, whenever one asks for it. */
export function ComposeWorkspace() {
  const workspace = useWorkspace()
  // Created once and kept while the composer is closed, since only the dialog below is unmounted
  // then. The effect starts it after mounting and uses what start returns as its cleanup.
  const [writing] = useState(() => new Writing(workspace))
  useEffect(() => writing.start(), [writing])
  const open = useStore(writing, ({ opening }) => opening !== null)
  const live = useSource().mode === 'live'
  if (!open) return null
  return live ? <LiveComposer writing={writing} /> : <SampleComposeDialog onClose={() => writing.close()} />
}
