/*
 * Edits the delivery options in the draft: read receipt, delivery notifications and required TLS.
 * Every change goes through one function that writes a complete set of options back to the draft,
 * which then renders the panel again. The capabilities of the connection decide which controls can
 * be turned on, while the lock of the composer disables them all.
 */
import { DEFAULT_DELIVERY, type DeliveryOptions } from '../../shared/mail/delivery.ts'
import { CheckField, Field } from '../ui/Field.tsx'
import { isLocked } from './composer.ts'
import { useComposer, useComposerState, useWriting } from './use-composer.ts'

/**
 * The type requires a label for each value, and the order here is the order in the list.
 */
const NOTIFICATIONS: Record<DeliveryOptions['notifications'], string> = {
  default: 'Server default',
  failure: 'Failures only',
  'failure-delay': 'Failures and delays',
  all: 'Success, failures and delays',
  never: 'Never request notifications',
}

/**
 * Delivery options of the message. An option that was saved can be cleared even if the server no longer supports it.
 */
export function DeliveryOptionsPanel() {
  const composer = useComposer()
  // A draft without options shows the defaults, but they are stored only with the first change.
  const options = useComposerState((state) => state.record!.draft.deliveryOptions ?? DEFAULT_DELIVERY)
  const disabled = useComposerState(isLocked)
  // While the options aren't known, this is undefined and counts as no support. A saved "failure"
  // then keeps the list enabled, but "default" is the only choice left in it.
  const capabilities = useWriting(({ options }) => options?.deliveryCapabilities)
  const { notifications, requireTls, readReceipt } = options
  // Shown in the summary, so that a changed option is noticed while the panel is closed.
  const custom = readReceipt || requireTls || notifications !== 'default'
  // The change is laid over the current options. Ticking the read receipt in a draft without
  // options stores the defaults with readReceipt set to true.
  const choose = (change: Partial<DeliveryOptions>) => composer.edit({ deliveryOptions: { ...options, ...change } })

  return (
    <details className="composer-delivery">
      <summary>Delivery options {custom && <small>Custom</small>}</summary>
      <fieldset disabled={disabled}>
        <CheckField
          label="Request a read receipt"
          checked={readReceipt}
          onChange={(event) => choose({ readReceipt: event.target.checked })}
        />
        <small>Recipients can decline. A receipt does not guarantee the message was read.</small>
        <Field label="Delivery notifications">
          <select
            value={notifications}
            disabled={!capabilities?.dsn && notifications === 'default'}
            onChange={(event) => choose({ notifications: event.target.value as DeliveryOptions['notifications'] })}
          >
            {Object.entries(NOTIFICATIONS).map(([value, text]) => (
              <option key={value} value={value} disabled={!capabilities?.dsn && value !== 'default'}>
                {text}
              </option>
            ))}
          </select>
        </Field>
        <small>
          {capabilities?.dsn
            ? 'Requests status from mail servers. Notifications arrive as email; they do not confirm reading.'
            : 'Custom delivery notifications are unavailable on this connection.'}
        </small>
        <CheckField
          label="Require TLS for delivery"
          checked={requireTls}
          disabled={!capabilities?.requireTls && !requireTls}
          onChange={(event) => choose({ requireTls: event.target.checked })}
        />
        <small>
          {capabilities?.requireTls
            ? 'Requires encrypted transport between mail servers. Delivery can fail if a relay cannot meet this requirement.'
            : 'Unavailable on this connection. Clear this option to send without requiring it.'}
        </small>
      </fieldset>
    </details>
  )
}
