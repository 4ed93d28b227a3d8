/*
 * Shows a one-time code on a button and copies it when pressed. A successful copy turns the label,
 * icon and class to a copied state, and a timer kept in a ref turns them back. The shown text and
 * the copied text are separate values of the same code. The compact form has no word beside the
 * code, so it also reports the copy as a notice.
 */
import { type MouseEvent, useEffect, useRef, useState } from 'react'
import { copyText } from '../../lib/copy-text.ts'
import { Icon } from '../../ui/Icon.tsx'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import type { OneTimeCode } from './one-time-code.ts'
import './copy-code-button.css'

const COPIED_DURATION_MS = 1_800

interface CopyCodeButtonProps {
  code: OneTimeCode
  compact?: boolean
}

export function CopyCodeButton({ code: { display, copy }, compact = false }: CopyCodeButtonProps) {
  const { notify } = useWorkspace().notices
  const [copied, setCopied] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  // Stops a pending timer on unmount, so that it doesn't set state on a button that is gone.
  useEffect(() => () => clearTimeout(timer.current), [])

  const press = async (event: MouseEvent) => {
    event.stopPropagation()
    if (!(await copyText(copy, notify, 'Could not copy the code.'))) return
    setCopied(true)
    // A second press within the 1.8 seconds starts the period again. Otherwise the first timer
    // would end the copied state too early.
    clearTimeout(timer.current)
    timer.current = setTimeout(() => setCopied(false), COPIED_DURATION_MS)
    if (compact) notify(`Code ${copy} copied.`, 'list')
  }

  return (
    <button
      type="button"
      className={['code-copy', compact && 'compact', copied && 'copied'].filter(Boolean).join(' ')}
      title={copied ? 'Copied' : 'Copy code'}
      aria-label={copied ? `Code ${display} copied` : `Copy code ${display}`}
      onClick={press}
    >
      {!compact && <span>{copied ? 'Copied' : 'Code'}</span>}
      <strong>{display}</strong>
      <Icon name={copied ? 'check' : 'copy'} />
    </button>
  )
}
