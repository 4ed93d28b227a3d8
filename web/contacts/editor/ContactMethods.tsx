/*
 * Edits four lists of a contact in the same way: `EditableRows` handles adding and removing rows,
 * and a render function supplies the inputs of a row. The `text` helper it receives connects an
 * input or select to one property of that row. A changed list goes to the form as a whole through
 * `change`, which leaves the other three alone. Job titles depend on the companies, since they
 * refer to them by id.
 */
import { type ComponentProps, useId } from 'react'
import { pasteAddresses } from '../../ui/address-input.ts'
import { EditableRows, numberedLabel } from '../../ui/EditableRows.tsx'
import { Field } from '../../ui/Field.tsx'
import { blankEmail, blankOrganization, blankPhone, blankTitle, isNameless, MAX_ROWS } from './contact-form.ts'
import type { SectionProps } from './section-props.ts'

/** Edits email addresses, phone numbers, companies and job titles. */
export function ContactMethods({ form: { values, initialValues, change } }: SectionProps) {
  // Connects the type inputs to their `<datalist>`. All email rows share one list and all phone
  // rows another, so each is rendered once, outside the rows. `useId` avoids clashes with other
  // ids on the page.
  const emailTypes = useId()
  const phoneTypes = useId()
  // `uses` is looked up by the id of a row and may be missing altogether. A row added here may
  // have no entry either, so its type field falls back to the general placeholder.
  const { emails, phones, organizations, titles, uses } = values
  // Stored values that the inputs don't know must survive an edit. A title kind other than "title"
  // or "role" gets an option of its own, and so does a company id without a matching row, for
  // example after that company was removed. Titles store the id and not the name, so renaming a
  // company keeps them connected. A company needs a name unless `isNameless`, which is given the
  // initial values, makes an exception for it.
  return (
    <>
      <EditableRows
        title="Email addresses"
        icon="mail"
        rows={emails}
        maxRows={MAX_ROWS}
        addLabel="Add another email"
        createRow={blankEmail}
        rowName="email"
        onChange={(rows) => change({ emails: rows })}
      >
        {({ id }, { text }, number) => (
          <>
            <Field label={numberedLabel('Email', number)}>
              {/* The type "email" would reject stored addresses that are invalid. */}
              <input
                type="text"
                inputMode="email"
                autoComplete="email"
                autoCapitalize="none"
                autoCorrect="off"
                spellCheck={false}
                aria-label={`Contact email ${number}`}
                placeholder="name@example.com"
                maxLength={320}
                onPaste={pasteAddresses}
                {...text('address')}
              />
            </Field>
            <TypeField name={`Email label ${number}`} use={uses?.emails[id]} list={emailTypes} {...text('label')} />
          </>
        )}
      </EditableRows>
      <Suggestions id={emailTypes} names={['Home', 'Work', 'Other']} />
      <EditableRows
        title="Phone numbers"
        icon="phone"
        rows={phones}
        maxRows={MAX_ROWS}
        addLabel="Add another phone"
        createRow={blankPhone}
        rowName="phone"
        onChange={(rows) => change({ phones: rows })}
      >
        {({ id }, { text }, number) => (
          <>
            <Field label={numberedLabel('Phone', number)}>
              <input
                type="tel"
                autoComplete="tel"
                aria-label={`Contact phone ${number}`}
                placeholder="Phone number"
                maxLength={200}
                {...text('number')}
              />
            </Field>
            <TypeField name={`Phone label ${number}`} use={uses?.phones[id]} list={phoneTypes} {...text('label')} />
          </>
        )}
      </EditableRows>
      <Suggestions id={phoneTypes} names={['Mobile', 'Home', 'Work', 'Other']} />
      <EditableRows
        title="Company"
        icon="building-2"
        rows={organizations}
        maxRows={MAX_ROWS}
        addLabel={organizations.length ? 'Add another company' : 'Add company'}
        createRow={blankOrganization}
        rowName="organization"
        onChange={(rows) => change({ organizations: rows })}
      >
        {(company, { text }, number) => (
          <Field label={numberedLabel('Company', number)}>
            <input
              type="text"
              required={!isNameless(company, initialValues)}
              aria-label={`Contact organization ${number}`}
              maxLength={1000}
              {...text('name')}
            />
          </Field>
        )}
      </EditableRows>
      <EditableRows
        title="Job titles"
        icon="briefcase"
        rows={titles}
        maxRows={MAX_ROWS}
        addLabel="Add job title"
        createRow={blankTitle}
        rowName="title"
        onChange={(rows) => change({ titles: rows })}
      >
        {({ kind, organizationId }, { text }, number) => (
          <>
            <Field label={numberedLabel('Job title', number)}>
              <input type="text" required aria-label={`Job title ${number}`} maxLength={1000} {...text('name')} />
            </Field>
            <Field label="Type">
              <select aria-label={`Title type ${number}`} {...text('kind')}>
                <option value="title">Job title</option>
                <option value="role">Role</option>
                {!['title', 'role'].includes(kind) && <option value={kind}>{kind}</option>}
              </select>
            </Field>
            <Field label="Company">
              <select aria-label={`Title organization ${number}`} {...text('organizationId')}>
                <option value="">No company</option>
                {organizations.map((organization) => (
                  <option key={organization.id} value={organization.id}>
                    {organization.name || 'Unnamed organization'}
                  </option>
                ))}
                {organizationId && !organizations.some(({ id }) => id === organizationId) && (
                  <option value={organizationId}>Unavailable organization</option>
                )}
              </select>
            </Field>
          </>
        )}
      </EditableRows>
    </>
  )
}

/**
 * Accepts the usual input props, so that `list` and the result of `text('label')` can be passed
 * straight through.
 */
interface TypeFieldProps extends ComponentProps<'input'> {
  /**
   * Becomes the `aria-label`, not the `name` attribute. It includes the row number, as the visible
   * label "Type" is the same in every row.
   */
  name: string
  /** The use of the entry while it has no label. */
  use?: string
}

/**
 * `name` and `use` are taken out of the props, so they don't end up as attributes of the input.
 * The use is a placeholder and not a value: it disappears as soon as a label is typed and isn't
 * saved as one. The remaining props are spread last and would override the defaults here, such as
 * the maximum length.
 */
function TypeField({ name, use, ...input }: TypeFieldProps) {
  return (
    <Field label="Type">
      <input type="text" aria-label={name} placeholder={use || 'Choose or type'} maxLength={100} {...input} />
    </Field>
  )
}

/**
 * A datalist suggests values but doesn't restrict them, so custom labels remain possible. The
 * names serve as React keys and must be unique within a list.
 */
function Suggestions({ id, names }: { id: string; names: string[] }) {
  return (
    <datalist id={id}>
      {names.map((name) => (
        <option key={name} value={name} />
      ))}
    </datalist>
  )
}
