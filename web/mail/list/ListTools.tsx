/*
 * Provides the controls for how the list looks and for loading it again. Density, order and
 * loading state are read from the mail store, while local state only covers what is temporary: the
 * open menu and the progress of a refresh. A chosen density is written to the preference, not to
 * the component, so the pressed option follows from the store.
 */
import { useEffect, useRef, useState } from 'react'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { PopoverMenu } from '../../ui/PopoverMenu.tsx'
import { LIST_DENSITY_OPTIONS, type ListDensity, listDensity } from '../preferences.ts'
import { useMail } from '../use-mail.ts'

const MIN_ANIMATION_MS = 700

/** Buttons for the density and order of the list, and to refresh it. */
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
  // The button that opened the menu, or null while it is closed. One value serves as the open
  // state, the position of the menu and the element that gets the focus back.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null)
  // Focus returns only on request, as after a choice. The handler still sees the button in
  // "anchor" after setAnchor(null), because the state variable of this render doesn't change.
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

/** The refresh button. It spins for a minimum time, because the response may arrive too soon to notice. */
function RefreshButton() {
  const retry = useMail((mail) => mail.retry)
  const busy = useMail((mail) => mail.actionBusy)
  const loading = useMail((mail) => mail.loading)
  const failed = useMail((mail) => mail.error !== '')
  const [refreshState, setRefreshState] = useState<'idle' | 'running' | 'done'>('idle')
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  // Stops the timer when the button is removed, for example because the mailbox is no longer live.
  useEffect(() => () => clearTimeout(timer.current), [])

  const refresh = () => {
    // The button stays enabled while it spins. Without this, a second press after 500 ms would
    // stop spinning 200 ms later, when the timer of the first press ends.
    clearTimeout(timer.current)
    setRefreshState('running')
    timer.current = setTimeout(() => setRefreshState('done'), MIN_ANIMATION_MS)
    retry()
  }
  // A response after 100 ms still spins for 700 ms. One that takes 2 seconds spins until "loading"
  // ends, although the state is "done" by then. Loads that were started elsewhere spin too.
  const isSpinning = refreshState === 'running' || loading
  // "done" remains until the next press, so a later error has to be ruled out here as well.
  const title = refreshState === 'done' && !failed ? 'Up to date' : 'Refresh mail'
  return (
    <IconButton
      name="rotate-cw"
      action="refresh"
      label="Refresh mail"
      title={isSpinning ? 'Checking for new mail' : title}
      className={isSpinning ? 'spinning' : ''}
      disabled={busy}
      onClick={refresh}
    />
  )
}
