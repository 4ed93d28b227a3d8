import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { watchWhilePainted } from '../lib/crash-detection.ts'
import { type FailedImages, type FrameLayout, handleFrameLoad } from './frame-layout.ts'
import type { MailtoFields } from './mailto.ts'
import { messageFrameSandbox } from './message-document.ts'
import './message-frame.css'

interface MessageFrameProps {
  document: string
  /** Names it in case it brings the page down. */
  crashId: string
  originalColors: boolean
  /** Fit wide content to the pane. */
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

  const leave = () => {
    layout.current?.dispose()
    layout.current = null
  }
  const loaded = () => {
    leave()
    layout.current = handleFrameLoad(frame.current!, { fits, onWide, onFailedImages, onMailLink, onContextMenu })
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new document leaves the old one behind
  useLayoutEffect(() => leave, [document])
  // biome-ignore lint/correctness/useExhaustiveDependencies: with its pictures a letter is laid out anew
  useLayoutEffect(() => watchWhilePainted(crashId, () => layout.current !== null), [crashId, document])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the layout asks for the fit itself
  useEffect(() => layout.current?.resize(), [fit])

  return (
    <div className={`email-frame-shell ${originalColors ? 'original-colors' : ''}`.trimEnd()}>
      <iframe
        ref={frame}
        onLoad={loaded}
        title="Email content"
        sandbox={messageFrameSandbox(navigator.userAgent)}
        referrerPolicy="no-referrer"
        srcDoc={document}
      />
    </div>
  )
}
