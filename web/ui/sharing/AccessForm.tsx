/*
 * Shows the rights of one person as checkboxes, or a note if the access is to be removed, and asks
 * for a confirmation in both cases. It keeps no state: the choice and the confirmation come from
 * the parent, and an edit goes back through `onChange` as a complete new choice. Presets and
 * checkboxes both build that choice with `grant`.
 */
import type { ShareDetail, ShareRights } from '../../../shared/accounts/sharing.ts'
import { CheckField } from '../Field.tsx'
import type { AccessChoice } from './SharingDialog.tsx'
import { addressOf, rightChoices, type SharingKind } from './sharing-kind.ts'

interface AccessFormProps {
  kind: SharingKind
  detail: ShareDetail
  choice: AccessChoice
  /** Whether the user has confirmed the permissions. */
  confirmed: boolean
  disabled: boolean
  /** Called with new permissions, which then have to be confirmed again. */
  onChange(choice: AccessChoice | null): void
  onConfirm(confirmed: boolean): void
}

/** Edits the permissions of one person. */
export function AccessForm({ kind, detail, choice, confirmed, disabled, onChange, onConfirm }: AccessFormProps) {
  const { person, rights } = choice
  // Undefined for a person from the search who has no direct access yet.
  const currentEntry = detail.entries.find(({ id }) => id === person.id)
  // Rights in the entry that the item doesn't offer. They get no checkbox and aren't part of what
  // `grant` builds, so a note mentions them if one is granted.
  const others = Object.keys(currentEntry?.rights ?? {}).filter((right) => !detail.rights.includes(right))
  // Decides all offered rights anew, so a denied one becomes false instead of missing. If read and
  // write are offered, a preset with read gives { read: true, write: false }. A checkbox passes
  // its new state for its own rights and the current state for the others.
  const grant = (granted: (right: string) => boolean) =>
    onChange({ person, rights: Object.fromEntries(detail.rights.map((right) => [right, granted(right)])) })
  return (
    <fieldset className="access-form" disabled={disabled}>
      <button type="button" className="quiet" onClick={() => onChange(null)}>
        Back to people
      </button>
      <p>
        {rights ? 'Access for' : 'Remove direct access'} <strong>{person.name}</strong> {addressOf(person)}
      </p>
      {person.type === 'group' && <p>Applies to this group's members.</p>}
      {rights ? (
        <>
          {kind.presets && (
            <div className="button-row">
              {kind.presets.map(({ label, rights }) => (
                <button key={label} type="button" onClick={() => grant((right) => rights.includes(right))}>
                  {label}
                </button>
              ))}
            </div>
          )}
          {rightChoices(kind, detail.rights).map((option) => (
            <CheckField
              key={option.label}
              label={option.label}
              checked={hasAllRights(option.rights, rights)}
              onChange={({ target: { checked } }) =>
                grant((right) => (option.rights.includes(right) ? checked : rights[right] === true))
              }
            />
          ))}
          {kind.presetNote && <p className="note">{kind.presetNote}</p>}
          {others.some((right) => currentEntry?.rights[right]) && (
            <p className="note">Additional server permissions will be preserved.</p>
          )}
        </>
      ) : (
        <p className="note">{kind.removalNote}</p>
      )}
      <CheckField
        className="confirm-access"
        // On small screens, it is below the visible part. The browser scrolls to it when people save.
        required
        label={rights ? 'Apply these permissions' : 'Remove this direct access'}
        checked={confirmed}
        onChange={(event) => onConfirm(event.target.checked)}
      />
    </fieldset>
  )
}

/**
 * An option for linked rights is only checked if both are granted. With one of them it appears
 * unchecked, and checking it grants both.
 */
function hasAllRights(requiredRights: string[], rights: ShareRights): boolean {
  return requiredRights.every((right) => rights[right] === true)
}
