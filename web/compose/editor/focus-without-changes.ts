import { Extension } from '@tiptap/core'

/**
 * The first transaction in a text that ends with a list or table adds an empty paragraph. In Safari, a command that
 * focuses the text causes another transaction before its own. If that changed the text, the command would fail.
 */
export const FocusWithoutChanges = Extension.create({
  name: 'focusWithoutChanges',
  dispatchTransaction({ transaction, next }) {
    next(transaction.getMeta('focus') ? transaction.setMeta('skipTrailingNode', true) : transaction)
  },
})
