/*
 * Forms the head of the contact editor: the picture, the name and the choice of address books.
 * Everything shown comes from the form's current values, except that the initial values decide
 * whether the name is one field or first and last name with the full name folded away. Choosing a
 * photo is left to the parent through onPhoto, but a pending photo change is already visible here.
 */
import { useStore } from '../../lib/use-store.ts'
import { Avatar } from '../../ui/Avatar.tsx'
import { CheckField, Field } from '../../ui/Field.tsx'
import { ContactPhoto } from '../photos/ContactPhoto.tsx'
import { useContacts } from '../use-contacts.ts'
import { isEditedByParts } from './contact-form.ts'
import { FirstAndLastName } from './NameParts.tsx'
import type { SectionProps } from './section-props.ts'

interface IdentityProps extends SectionProps {
  /** Undefined for a new contact. */
  id: string | undefined
  onPhoto(): void
}

/** Edits the name, the photo and the address books of a contact. */
export function Identity({ form, id, onPhoto }: IdentityProps) {
  const { values, change, text } = form
  const { name, contactKind, photoChange, addressBookIds, organizations } = values
  const books = useStore(useContacts(), (state) => state.books)
  const label = contactKind === 'group' ? 'Group name' : 'Full name'
  // Names follow the order of the loaded books, not the order of selection. An id without a loaded
  // book is missing from this summary but stays in the values, since a checkbox adds or removes
  // just its own id.
  const selectedBooks = books.filter((book) => addressBookIds.includes(book.id)).map((book) => book.name)
  // Based on the initial values so that typing a name doesn't swap the fields under the cursor.
  const hasParts = isEditedByParts(form.initialValues)
  const fullName = (
    <Field label={label}>
      <input
        data-autofocus={!hasParts || undefined}
        type="text"
        required
        autoComplete="name"
        aria-label="Contact display name"
        placeholder={contactKind === 'group' ? label : 'Name as you know it'}
        maxLength={1000}
        {...text('name')}
      />
    </Field>
  )
  // The picture has three cases: a pending photo with a uri is previewed, a pending removal has a
  // null uri and shows the plain avatar, and without a change an existing contact shows its stored
  // photo. A new contact has no id and gets the plain avatar.
  return (
    <div className="contact-identity">
      <div>
        {photoChange?.uri ? (
          <Avatar name={name}>
            <img src={photoChange.uri} alt="" />
          </Avatar>
        ) : id && !photoChange ? (
          <ContactPhoto id={id} name={name || 'Contact'} />
        ) : (
          <Avatar name={name || 'New contact'} />
        )}
        <button type="button" className="link" onClick={onPhoto}>
          Change photo
        </button>
      </div>
      <div className="form">
        {hasParts ? (
          <>
            <FirstAndLastName form={form} />
            <details>
              <summary>Shown as {name}</summary>
              {fullName}
            </details>
          </>
        ) : (
          fullName
        )}
        <p className="note">{organizations[0]?.name || 'Your contact, all in one place.'}</p>
        <details>
          <summary>Save in {selectedBooks.join(', ') || 'an address book'}</summary>
          {books.map((book) => (
            <CheckField
              key={book.id}
              label={book.name}
              disabled={!book.myRights.mayWrite}
              checked={addressBookIds.includes(book.id)}
              onChange={({ target }) =>
                change({
                  addressBookIds: target.checked
                    ? [...addressBookIds, book.id]
                    : addressBookIds.filter((bookId) => bookId !== book.id),
                })
              }
            />
          ))}
        </details>
      </div>
    </div>
  )
}
