import {
  addressContexts,
  addressKinds,
  type ContactPostalAddress,
  type ContactStructure,
} from '../../../shared/contacts/contact-structures.ts'
import { EditableRows } from '../../ui/EditableRows.tsx'
import { CheckField, Field } from '../../ui/Field.tsx'
import { ComponentsField } from './ComponentsField.tsx'
import { blankAddress, MOST_ROWS } from './contact-form.ts'
import { addressText, addressTexts, followingText, isOwnText, type WrittenText } from './derived-text.ts'
import { PartInput } from './PartInput.tsx'
import type { SectionProps } from './section-props.ts'

export function PostalAddresses({ form: { values, initialValues, change } }: SectionProps) {
  return (
    <EditableRows
      title="Postal addresses"
      icon="map-pin"
      rows={values.addresses}
      maxRows={MOST_ROWS}
      addLabel="Add postal address"
      createRow={blankAddress}
      rowName="postal address"
      onChange={(addresses) => change({ addresses })}
    >
      {(address, { change }, number) => {
        const { full = '', ...structure } = initialValues.addresses.find(({ id }) => id === address.id) ?? EMPTY
        return <PostalAddress address={address} stored={{ text: full, structure }} number={number} onChange={change} />
      }}
    </EditableRows>
  )
}

const EMPTY = { full: '', components: [], ordered: false, separator: ' ' }

interface PostalAddressProps {
  address: ContactPostalAddress
  stored: WrittenText
  number: number
  onChange(changes: Partial<ContactPostalAddress>): void
}

function PostalAddress({ address, stored, number, onChange }: PostalAddressProps) {
  const { full, countryCode, coordinates, timeZone, contexts, components } = address
  const known: { context: string; label: string }[] = [...addressContexts]
  const others = contexts.filter((context) => !known.some((one) => one.context === context))
  const uses = [...known, ...others.map((context) => ({ context, label: context }))]
  const textOf = (structure: ContactStructure) => followingText(stored, structure, addressTexts)
  /** The text follows from the stored one, unless another was typed. */
  const changeParts = (changes: Partial<ContactStructure>) =>
    onChange({ ...changes, full: full === textOf(address) ? textOf({ ...address, ...changes }) : full })
  const shownParts = components.filter(({ kind }) => kind !== 'separator')
  const isByParts = !isOwnText(stored, addressTexts)
  const text = (
    <Field label={isByParts ? 'Formatted address' : `Address ${number}`}>
      <textarea
        rows={3}
        aria-label={`Postal address ${number}`}
        // Many addresses are stored in parts only.
        placeholder={addressText(address)}
        maxLength={10_000}
        value={full}
        onChange={(event) => onChange({ full: event.target.value })}
      />
    </Field>
  )
  return (
    <div className="form">
      {!isByParts && text}
      {stored.structure.components.length > 0 && (
        <div className="field-pair">
          {shownParts.map((component) => (
            <Field
              key={component.key}
              label={addressKinds.find(({ kind }) => kind === component.kind)?.label ?? component.kind}
            >
              <PartInput
                value={component.value}
                onChange={(value) =>
                  changeParts({ components: components.map((one) => (one === component ? { ...one, value } : one)) })
                }
              />
            </Field>
          ))}
        </div>
      )}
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
        {isByParts && text}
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
        <p className="note">
          Other programs and phones go by these fields. The formatted address follows, except for what it says of its
          own.
        </p>
        <ComponentsField
          label={`Address ${number}`}
          structure={address}
          kinds={addressKinds}
          usual="name"
          onChange={changeParts}
        />
        {components.length > 0 && (
          <button type="button" onClick={() => onChange({ full: addressText(address) })}>
            Use fields as formatted address
          </button>
        )}
      </details>
    </div>
  )
}
