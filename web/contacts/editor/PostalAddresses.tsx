/*
 * Edits postal addresses that exist in two forms at once: a formatted text and a list of
 * components such as street or city. Each row gets its current values plus the address as it was
 * when the form was loaded. Edits of components update the text as long as it still equals the one
 * derived from them, while edits of the text leave the components alone. Whether the stored text
 * is independent of its components decides if the text field is at the top or among the details.
 */
import {
  addressContexts,
  addressKinds,
  type ContactPostalAddress,
  type ContactStructure,
} from '../../../shared/contacts/contact-structures.ts'
import { EditableRows } from '../../ui/EditableRows.tsx'
import { CheckField, Field } from '../../ui/Field.tsx'
import { ComponentInput } from './ComponentInput.tsx'
import { ComponentsField } from './ComponentsField.tsx'
import { blankAddress, MAX_ROWS } from './contact-form.ts'
import { addressText, addressVariants, deriveText, isIndependentText, type StoredText } from './derived-text.ts'
import type { SectionProps } from './section-props.ts'

export function PostalAddresses({ form: { values, initialValues, change } }: SectionProps) {
  return (
    <EditableRows
      title="Postal addresses"
      icon="map-pin"
      rows={values.addresses}
      maxRows={MAX_ROWS}
      addLabel="Add postal address"
      createRow={blankAddress}
      rowName="postal address"
      onChange={(addresses) => change({ addresses })}
    >
      {(address, { change }, number) => {
        // Looks up the original by id because rows can be added and removed, so their positions
        // may differ from the initial ones. An added row isn't found and gets the empty address.
        // The inner change applies to this row, unlike the one of the form.
        const { full = '', ...structure } = initialValues.addresses.find(({ id }) => id === address.id) ?? EMPTY_ADDRESS
        return <PostalAddress address={address} stored={{ text: full, structure }} number={number} onChange={change} />
      }}
    </EditableRows>
  )
}

/**
 * Stands in for the stored version of a new address. Having no components, it also keeps the row
 * of component fields hidden for such an address.
 */
const EMPTY_ADDRESS = { full: '', components: [], ordered: false, separator: ' ' }

interface PostalAddressProps {
  address: ContactPostalAddress
  stored: StoredText
  number: number
  onChange(changes: Partial<ContactPostalAddress>): void
}

function PostalAddress({ address, stored, number, onChange }: PostalAddressProps) {
  const { full, countryCode, coordinates, timeZone, contexts, components } = address
  const standardUses: { context: string; label: string }[] = [...addressContexts]
  // Contexts without a standard entry get a checkbox labeled with their raw name, so they stay
  // visible and can be removed. The list is built from the current contexts, so such a checkbox
  // disappears once it is cleared.
  const otherContexts = contexts.filter((context) => !standardUses.some((use) => use.context === context))
  const uses = [...standardUses, ...otherContexts.map((context) => ({ context, label: context }))]
  // Serves as the yardstick for whether the text was edited. The text is first compared with the
  // result for the current components and, if equal, replaced with the result for the changed
  // ones. After a manual edit the two differ and the text is kept, until it matches the derived
  // text again.
  const derivedText = (structure: ContactStructure) => deriveText(stored, structure, addressVariants)
  /** Updates the formatted address as well, unless the user has edited it. */
  const changeComponents = (changes: Partial<ContactStructure>) =>
    onChange({ ...changes, full: full === derivedText(address) ? derivedText({ ...address, ...changes }) : full })
  // Separators get no field of their own but must survive an edit. The change handler therefore
  // maps over the full list and finds the edited component by object identity, which works because
  // filtering keeps the same objects.
  const visibleComponents = components.filter(({ kind }) => kind !== 'separator')
  // Depends on the stored address rather than the edited one, so typing doesn't move the text
  // field to its other place.
  const hasParts = !isIndependentText(stored, addressVariants)
  const textField = (
    <Field label={hasParts ? 'Formatted address' : `Address ${number}`}>
      <textarea
        rows={3}
        aria-label={`Postal address ${number}`}
        // Many addresses are stored without a formatted text.
        placeholder={addressText(address)}
        maxLength={10_000}
        value={full}
        onChange={(event) => onChange({ full: event.target.value })}
      />
    </Field>
  )
  return (
    <div className="form">
      {!hasParts && textField}
      {stored.structure.components.length > 0 && (
        <div className="field-pair">
          {visibleComponents.map((component) => (
            <Field
              key={component.key}
              label={addressKinds.find(({ kind }) => kind === component.kind)?.label ?? component.kind}
            >
              <ComponentInput
                value={component.value}
                onChange={(value) =>
                  changeComponents({
                    components: components.map((other) => (other === component ? { ...other, value } : other)),
                  })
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
                contexts: target.checked ? [...contexts, context] : contexts.filter((other) => other !== context),
              })
            }
          />
        ))}
      </div>
      {(coordinates || timeZone) && <p className="note">{[coordinates, timeZone].filter(Boolean).join(' / ')}</p>}
      <details>
        <summary>More address details</summary>
        {hasParts && textField}
        <Field label="Country code (optional)">
          <input
            type="text"
            aria-label={`Address country code ${number}`}
            placeholder="US"
            maxLength={2}
            value={countryCode}
            // Keyboards of phones would insert the letters again if this changed them.
            style={{ textTransform: 'uppercase' }}
            onChange={(event) => onChange({ countryCode: event.target.value })}
          />
        </Field>
        <p className="note">
          Phones and other programs display these fields. If the formatted address contains them, it is updated too.
        </p>
        <ComponentsField
          label={`Address ${number}`}
          structure={address}
          kinds={addressKinds}
          defaultKind="name"
          onChange={changeComponents}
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
