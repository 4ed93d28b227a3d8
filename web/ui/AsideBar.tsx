import { useEffect, useEffectEvent } from 'react'
import { createPortal } from 'react-dom'
import type { Progress } from '../lib/task.ts'
import { addBackgroundWork } from '../lib/unsaved-work.ts'
import { ProgressLine } from './ProgressLine.tsx'
import { usePreviousFocus } from './use-previous-focus.ts'
import './floating-bar.css'
import './aside-bar.css'

/**
 * Lets the user put a dialog aside while its work goes on. The page can then be used, and an `AsideBar` shows the
 * progress.
 */
export interface Aside {
  isHidden: boolean
  setHidden(isHidden: boolean): void
  /** The button that brings the dialog back: "Show import". */
  showLabel: string
}

interface AsideBarProps extends Pick<Aside, 'showLabel'> {
  label?: string
  status: string
  progress?: Progress
  /** Whether the dialog has unsaved work. */
  hasUnsavedWork: boolean
  onShow(): void
  /** Called when the user tries to leave the mailbox, which would end the work. */
  onLeave(): void
}

/** Shows the progress of a dialog that was put aside. */
export function AsideBar({ label, status, progress, hasUnsavedWork, showLabel, onShow, onLeave }: AsideBarProps) {
  const leave = useEffectEvent(onLeave)
  const { onFocus, restoreFocus } = usePreviousFocus()
  useEffect(() => (hasUnsavedWork ? addBackgroundWork(() => leave()) : undefined), [hasUnsavedWork])
  return createPortal(
    <section className="floating-bar aside-bar" aria-label={label}>
      <ProgressLine label={label} status={status} progress={progress} />
      <button
        type="button"
        onFocus={onFocus}
        onClick={(event) => {
          restoreFocus(event)
          onShow()
        }}
      >
        {showLabel}
      </button>
    </section>,
    document.body,
  )
}
