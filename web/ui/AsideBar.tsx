import { useEffect, useEffectEvent } from 'react'
import { createPortal } from 'react-dom'
import { holdMailbox } from '../lib/held-work.ts'
import type { Progress } from '../lib/task.ts'
import { ProgressLine } from './ProgressLine.tsx'
import './floating-bar.css'
import './aside-bar.css'

interface AsideBarProps {
  label?: string
  status: string
  progress?: Progress
  /** Something would be lost with the dialog. */
  holdsWork: boolean
  /** The button that brings the dialog back: "Show import". */
  show: string
  onShow(): void
}

/** Stands for a dialog that was put aside (`isAside`) while its work goes on, and tells how far that is. */
export function AsideBar({ label, status, progress, holdsWork, show, onShow }: AsideBarProps) {
  const comeBack = useEffectEvent(onShow)
  useEffect(() => (holdsWork ? holdMailbox(() => comeBack()) : undefined), [holdsWork])
  return createPortal(
    <section className="floating-bar aside-bar" aria-label={label}>
      <ProgressLine label={label} status={status} progress={progress} />
      <button type="button" onClick={onShow}>
        {show}
      </button>
    </section>,
    document.body,
  )
}
