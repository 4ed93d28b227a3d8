/*
 * Lets the user choose between sending now and sending later, and shows the control that belongs
 * to the choice. The scheduled time is part of the composer state and changes through the
 * composer, whereas the time to undo is a preference read and written for the composer's scope.
 * Without support for delayed sending, the choice itself is hidden.
 */
import { useState } from 'react'
import { timeZoneName } from '../lib/local-date-time.ts'
import { DateInput } from '../ui/DateInput.tsx'
import { isLocked } from './composer.ts'
import { readUndoSendSeconds, UNDO_SEND_CHOICES, writeUndoSendSeconds } from './undo-send.ts'
import { useComposer, useComposerState, useWriting } from './use-composer.ts'

/**
 * In seconds, like the longest delay. A limit of 172,800 is shown as 2 days, and part of a day is
 * rounded down.
 */
const DAY = 86_400

/** Selects when the message is sent: now, with time to undo, or at a chosen time. */
export function DeliveryTime() {
  const composer = useComposer()
  const later = useComposerState((state) => state.sendLater)
  const sendAt = useComposerState((state) => state.sendAt)
  const timeZone = useComposerState((state) => state.timeZone)
  const disabled = useComposerState(isLocked)
  // Zero until the options are known, which hides the choice between now and later.
  const maxDelay = useWriting(({ options }) => options?.maxDelayedSend ?? 0)

  return (
    <fieldset
      ref={(element) => {
        // Registers the date input with the composer. While the undo choice is shown, the fieldset
        // contains no input, so this is null.
        composer.fields.sendAt = element?.querySelector('input')
      }}
      className="composer-time"
      aria-label="Delivery time"
      disabled={disabled}
    >
      {maxDelay > 0 && (
        <select
          aria-label="Delivery"
          value={later ? 'later' : 'now'}
          onChange={(event) => composer.chooseSendTime({ sendLater: event.target.value === 'later' })}
        >
          <option value="now">Send now</option>
          <option value="later">Send later</option>
        </select>
      )}
      {later ? (
        <>
          <DateInput
            type="datetime-local"
            isOptional
            aria-label="Send at"
            // Otherwise, browsers expect six digits for the year.
            max="9998-12-31T23:59"
            value={sendAt}
            onChange={(event) => composer.chooseSendTime({ sendAt: event.target.value })}
          />
          <small>
            {timeZoneName(timeZone)}. Up to {Math.floor(maxDelay / DAY)} days ahead. Scheduled delivery continues with
            Tavro closed.
          </small>
        </>
      ) : (
        <UndoSendChoice />
      )}
    </fieldset>
  )
}

/**
 * The state is a copy of the stored preference, read on mount.
 */
function UndoSendChoice() {
  const { scope } = useComposer()
  const [seconds, setSeconds] = useState(() => readUndoSendSeconds(scope))
  // Reads the value back after a successful write, so the list shows what is stored. If the write
  // reports failure, the previous choice stays selected.
  const choose = (time: number) => {
    if (writeUndoSendSeconds(scope, time)) setSeconds(readUndoSendSeconds(scope))
  }
  return (
    <label>
      Undo send
      <select value={seconds} onChange={(event) => choose(Number(event.target.value))}>
        {UNDO_SEND_CHOICES.map((choice) => (
          <option key={choice} value={choice}>
            {choice ? `${choice} seconds` : 'Off'}
          </option>
        ))}
      </select>
    </label>
  )
}
