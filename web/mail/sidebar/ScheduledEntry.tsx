import { useState } from 'react'
import { Icon } from '../../ui/Icon.tsx'
import { lazyPart } from '../../ui/LazyPart.tsx'
import { useMail } from '../use-mail.ts'

const ScheduledDialog = lazyPart(
  () => import('../scheduled/ScheduledDialog.tsx').then((module) => module.ScheduledDialog),
  'Opening scheduled mail...',
)

/** Opens the messages that the mail server holds for later. */
export function ScheduledEntry() {
  const offered = useMail((mail) => mail.scheduledSources.length > 0 && mail.writingOptions?.sendingEnabled === true)
  const [open, setOpen] = useState(false)
  if (!offered) return null
  return (
    <>
      <div className="nav-row">
        <button type="button" className="navitem" onClick={() => setOpen(true)}>
          <Icon name="clock-3" />
          <span>Scheduled</span>
        </button>
      </div>
      {open && <ScheduledDialog onClose={() => setOpen(false)} />}
    </>
  )
}
