import {
  addressContexts,
  addressKinds,
  type ContactPostalAddress,
  type ContactStructure,
  componentText,
} from '../../../shared/contact-structures.ts'
import { EditableRows } from '../../ui/EditableRows.tsx'
import { CheckField, Field } from '../../ui/Field.tsx'
import { ComponentsField } from './ComponentsField.tsx'
import { blankAddress, MOST_ROWS } from './contact-form.ts'
import type { SectionProps } from './section.ts'

export function PostalAddresses({ form: { values, change } }: SectionProps) {
  return (
    <EditableRows
      title="Postal addresses"
      icon="map-pin"
      rows={values.addresses}
      most={MOST_ROWS}
      add="Add postal address"
      blank={blankAddress}
      thing="postal address"
      onChange={(addresses) => change({ addresses })}
    >
      {(address, { change }, number) => <PostalAddress address={address} number={number} onChange={change} />}
    </EditableRows>
  )
}

interface PostalAddressProps {
  address: ContactPostalAddress
  number: number
  onChange(changes: Partial<ContactPostalAddress>): void
}

function PostalAddress({ address, number, onChange }: PostalAddressProps) {
  const { full, countryCode, coordinates, timeZone, contexts, components } = address
  const known: { context: string; label: string }[] = [...addressContexts]
  const others = contexts.filter((context) => !known.some((one) => one.context === context))
  const uses = [...known, ...others.map((context) => ({ context, label: context }))]
  return (
    <div className="form">
      <Field label={`Address ${number}`}>
        <textarea
          rows={3}
          aria-label={`Postal address ${number}`}
          // Many addresses are stored in parts only.
          placeholder={formatted(address)}
          maxLength={10_000}
          value={full}
          onChange={(event) => onChange({ full: event.target.value })}
        />
      </Field>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset cannot be laid out as a row in every browser */}
      <div role="group" aria-label={`Address use ${number}`} className="button-row">
        {uses.map(({ context, label }) => (
          <CheckField
            key={context}
            label={label}
            checked={contexts.includes(context)}
            onChange={({ target }) =>
              onChange({
                contexts: target.checked ? [...contexts, context] : contexts.filter((one) => one !== context),
              })
            }
          />
        ))}
      </div>
      {(coordinates || timeZone) && <p className="note">{[coordinates, timeZone].filter(Boolean).join(' / ')}</p>}
      <details>
        <summary>More address details</summary>
        <Field label="Country code (optional)">
          <input
            type="text"
            aria-label={`Address country code ${number}`}
            placeholder="US"
            maxLength={2}
            value={countryCode}
            onChange={(event) => onChange({ countryCode: event.target.value.toUpperCase() })}
          />
        </Field>
        <p className="note">Changing these fields also updates the formatted address above.</p>
        <ComponentsField
          label={`Address ${number}`}
          structure={address}
          kinds={addressKinds}
          usual="name"
          onChange={(changed) => onChange({ ...changed, full: formatted(changed) })}
        />
        {components.length > 0 && (
          <button type="button" onClick={() => onChange({ full: formatted(address) })}>
            Use fields as formatted address
          </button>
        )}
      </details>
    </div>
  )
}

function formatted({ components, ordered, separator }: ContactStructure): string {
  return componentText(components, ordered ? separator : ', ')
}
