/*
 * Offers the signature preferences as a form with checkboxes and a position list. The values come
 * from `useSignaturePreferences`, and each control sends `change` just its own field, so the
 * others keep their values. The result of the last change is shown in the status line. The whole
 * fieldset is disabled when the caller asks for it or the scope is empty.
 */
import type { DraftScope } from '../../api/draft-scope.ts'
import { CheckField, Field } from '../../ui/Field.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useSignaturePreferences } from './use-signature-preferences.ts'

/**
 * Pairs of a preference field and its label. The fields must match the keys of the preferences,
 * because they are used both to read and to change them.
 */
const KINDS = [
  ['newMessages', 'New messages'],
  ['replies', 'Replies and reply all'],
  ['forwards', 'Forwards'],
] as const

/**
 * Selects when a signature is inserted automatically. Use the scope as the `key`, so that another account gets its own
 * state.
 */
export function SignatureUsageSettings({ scope, disabled }: { scope: DraftScope; disabled: boolean }) {
  // `outcome` has two values that matter here: 'failed' shows the error and 'saved' the
  // confirmation. With anything else the status line stays empty.
  const { preferences, outcome, change } = useSignaturePreferences(scope)

  return (
    <section className="signature-usage" aria-label="Signature insertion preferences">
      <h3>Automatically insert signature</h3>
      <fieldset disabled={disabled || !scope}>
        <legend>Add to</legend>
        {KINDS.map(([kind, label]) => (
          <CheckField
            key={kind}
            label={label}
            checked={preferences[kind]}
            onChange={(event) => change({ [kind]: event.target.checked })}
          />
        ))}
        <Field label="Position in replies and forwards">
          <select
            aria-label="Signature position in replies and forwards"
            value={preferences.placement}
            onChange={(event) => change({ placement: event.target.value === 'after' ? 'after' : 'before' })}
          >
            <option value="before">Before quoted message</option>
            <option value="after">After quoted message</option>
          </select>
        </Field>
      </fieldset>
      <small>
        Applies to all senders in this mailbox on this device. Existing drafts keep their content. You can always insert
        a signature manually.
      </small>
      <StatusLine
        error={
          outcome === 'failed'
            ? 'These preferences could not be saved. Your previous choices are still in use.'
            : undefined
        }
      >
        {outcome === 'saved' && 'Signature preferences saved on this device.'}
      </StatusLine>
    </section>
  )
}
