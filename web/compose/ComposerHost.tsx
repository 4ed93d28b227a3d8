/*
 * Keeps one writing session for the workspace and shows a composer while that session has an
 * intent. Both dialogs are loaded on first use, and the mode of the source decides between the
 * live and the sample one.
 */
import { useEffect, useState } from 'react'
import { useStore } from '../lib/use-store.ts'
import { lazyComponent } from '../ui/LazyComponent.tsx'
import { useSource, useWorkspace } from '../workspace/use-workspace.ts'
import { Writing } from './writing.ts'

const LiveComposer = lazyComponent(
  () => import('./LiveComposer.tsx').then((module) => module.LiveComposer),
  'Opening the composer...',
)

const SampleComposeDialog = lazyComponent(
  () => import('./SampleComposeDialog.tsx').then((module) => module.SampleComposeDialog),
  'Opening the composer...',
)

/** Shows the composer above all sections while a message is being written. */
export function ComposerHost() {
  const workspace = useWorkspace()
  // The initializer runs on mount only, so later renders keep the same session and its intent.
  const [writing] = useState(() => new Writing(workspace))
  useEffect(() => writing.start(), [writing])
  const open = useStore(writing, ({ intent }) => intent !== null)
  const live = useSource().mode === 'live'
  if (!open) return null
  return live ? <LiveComposer writing={writing} /> : <SampleComposeDialog onClose={() => writing.close()} />
}
