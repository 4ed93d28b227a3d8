import { useEffect, useRef, useState } from 'react'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { PopoverMenu } from '../../ui/PopoverMenu.tsx'
import { LIST_DENSITY_OPTIONS, type ListDensity, listDensity } from '../preferences.ts'
import { useMail } from '../use-mail.ts'

const SHORTEST_REFRESH = 700

/** How the list looks, its order, and asking for new mail. */
export function ListTools() {
  const live = useMail((mail) => mail.live)
  const reverse = useMail((mail) => mail.reverse)
  const setReverse = useMail((mail) => mail.setReverse)
  return (
    <div className="list-tools">
      <DensityButton />
      <IconButton
        name="arrow-down-wide-narrow"
        label="Reverse message order"
        aria-pressed={reverse}
        onClick={() => setReverse(!reverse)}
      />
      {live && <RefreshButton />}
    </div>
  )
}

function DensityButton() {
  const density = useMail((mail) => mail.density)
  const [anchor, setAnchor] = useState<HTMLElement | null>(null)
  const close = (returnFocus = false) => {
    setAnchor(null)
    if (returnFocus) anchor?.focus({ preventScroll: true })
  }
  const choose = (value: ListDensity) => {
    listDensity.write(value)
    close(true)
  }
  return (
    <>
      <IconButton
        name="rows-3"
        label="List density"
        aria-expanded={anchor !== null}
        onClick={({ currentTarget }) => setAnchor(anchor ? null : currentTarget)}
      />
      {anchor && (
        <PopoverMenu
          anchor={anchor}
          onClose={close}
          id="list-density-menu"
          label="List density"
          className="list-density-menu"
        >
          {LIST_DENSITY_OPTIONS.map(({ value, label, note }) => (
            <button key={value} type="button" aria-pressed={value === density} onClick={() => choose(value)}>
              <span className="density-glyph" data-density={value} aria-hidden="true">
                <i />
                <i />
                <i />
                <i />
              </span>
              <span>
                {label}
                <small>{note}</small>
              </span>
              {value === density && <Icon name="check" />}
            </button>
          ))}
        </PopoverMenu>
      )}
    </>
  )
}

/** An answer can come at once: the button turns long enough to be seen. */
function RefreshButton() {
  const retry = useMail((mail) => mail.retry)
  const busy = useMail((mail) => mail.actionBusy)
  const loading = useMail((mail) => mail.loading)
  const failed = useMail((mail) => mail.error !== '')
  const [asked, setAsked] = useState<'never' | 'now' | 'before'>('never')
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])

  const refresh = () => {
    clearTimeout(timer.current)
    setAsked('now')
    timer.current = setTimeout(() => setAsked('before'), SHORTEST_REFRESH)
    retry()
  }
  const turning = asked === 'now' || loading
  const done = asked === 'before' && !failed ? 'Up to date' : 'Refresh mail'
  return (
    <IconButton
      name="rotate-cw"
      action="refresh"
      label="Refresh mail"
      title={turning ? 'Checking for new mail' : done}
      className={turning ? 'spinning' : ''}
      disabled={busy}
      onClick={refresh}
    />
  )
}
