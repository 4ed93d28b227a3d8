import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { watchWhilePainted } from '../lib/crash-detection.ts'
import { type FailedImages, type FrameLayout, handleFrameLoad } from './frame-layout.ts'
import type { MailtoFields } from './mailto.ts'
import { messageFrameSandbox } from './message-document.ts'
import './message-frame.css'

interface MessageFrameProps {
  document: string
  /** Identifies the message for the crash detection. */
  crashId: string
  originalColors: boolean
  /** Whether to fit wide content to the pane. */
  fit: boolean
  onWide(wide: boolean): void
  onFailedImages(failed: FailedImages): void
  onMailLink(fields: MailtoFields): void
  onContextMenu(event: MouseEvent, frame: HTMLIFrameElement): void
}

export function MessageFrame({ document, crashId, originalColors, fit, ...view }: MessageFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null)
  const layout = useRef<FrameLayout>(null)
  const fits = useEffectEvent(() => fit)
  const onWide = useEffectEvent(view.onWide)
  const onFailedImages = useEffectEvent(view.onFailedImages)
  const onMailLink = useEffectEvent(view.onMailLink)
  const onContextMenu = useEffectEvent(view.onContextMenu)

  const disposeLayout = () => {
    layout.current?.dispose()
    layout.current = null
  }
  const onLoad = () => {
    disposeLayout()
    layout.current = handleFrameLoad(frame.current!, { fits, onWide, onFailedImages, onMailLink, onContextMenu })
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new document needs a new layout
  useLayoutEffect(() => disposeLayout, [document])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the browser lays out the message again when its images are added
  useLayoutEffect(() => watchWhilePainted(crashId, () => layout.current !== null), [crashId, document])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the layout reads `fit` itself
  useEffect(() => layout.current?.resize(), [fit])

  return (
    <div className={`email-frame-shell ${originalColors ? 'original-colors' : ''}`.trimEnd()}>
      <iframe
        ref={frame}
        onLoad={onLoad}
        title="Email content"
        sandbox={messageFrameSandbox(navigator.userAgent)}
        referrerPolicy="no-referrer"
        srcDoc={document}
      />
    </div>
  )
}
