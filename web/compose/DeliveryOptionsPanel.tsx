import { DEFAULT_DELIVERY, type DeliveryOptions } from '../../shared/mail/delivery.ts'
import { CheckField, Field } from '../ui/Field.tsx'
import { isLocked } from './composer.ts'
import { useComposer, useComposerState, useWriting } from './use-composer.ts'

const NOTIFICATIONS: Record<DeliveryOptions['notifications'], string> = {
  default: 'Server default',
  failure: 'Failures only',
  'failure-delay': 'Failures and delays',
  all: 'Success, failures and delays',
  never: 'Never request notifications',
}

/** What the sender asks of the servers on the way. A stored option that is no longer offered can still be cleared. */
export function DeliveryOptionsPanel() {
  const composer = useComposer()
  const options = useComposerState((state) => state.record!.draft.deliveryOptions ?? DEFAULT_DELIVERY)
  const disabled = useComposerState(isLocked)
  const offered = useWriting(({ options }) => options?.deliveryCapabilities)
  const { notifications, requireTls, readReceipt } = options
  const custom = readReceipt || requireTls || notifications !== 'default'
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
            disabled={!offered?.dsn && notifications === 'default'}
            onChange={(event) => choose({ notifications: event.target.value as DeliveryOptions['notifications'] })}
          >
            {Object.entries(NOTIFICATIONS).map(([value, text]) => (
              <option key={value} value={value} disabled={!offered?.dsn && value !== 'default'}>
                {text}
              </option>
            ))}
          </select>
        </Field>
        <small>
          {offered?.dsn
            ? 'Requests status from mail servers. Notifications arrive as email; they do not confirm reading.'
            : 'Custom delivery notifications are unavailable on this connection.'}
        </small>
        <CheckField
          label="Require TLS for delivery"
          checked={requireTls}
          disabled={!offered?.requireTls && !requireTls}
          onChange={(event) => choose({ requireTls: event.target.checked })}
        />
        <small>
          {offered?.requireTls
            ? 'Requires encrypted transport between mail servers. Delivery can fail if a relay cannot meet this requirement.'
            : 'Unavailable on this connection. Clear this option to send without requiring it.'}
        </small>
      </fieldset>
    </details>
  )
}
