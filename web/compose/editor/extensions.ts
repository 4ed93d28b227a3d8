import { Extension, type Extensions } from '@tiptap/core'
import { TextStyleKit } from '@tiptap/extension-text-style'
import { StarterKit } from '@tiptap/starter-kit'
import { isAllowedComposerLink } from '../composer-html.ts'
import { AddressLinks } from './address-links.ts'
import { CaretAtImages } from './caret-at-images.ts'
import { ChosenFormat } from './chosen-format.ts'
import { Clipboard } from './clipboard.ts'
import { ColumnBorders } from './column-borders.ts'
import { ColumnKeys } from './column-keys.ts'
import { CopyMarker } from './copy-marker.ts'
import { DividedLists } from './divided-lists.ts'
import { EnterAfterAccent } from './enter-after-accent.ts'
import { ImageLines } from './image-lines.ts'
import type { ImagePreviewRegistry } from './image-previews.ts'
import { InlineImage } from './inline-image.ts'
import { LineAlignment, LineFormats } from './line-formats.ts'
import { LineKeys } from './line-keys.ts'
import { BulletedList, ListKeys, NumberedList } from './lists.ts'
import { LostCaret } from './lost-caret.ts'
import { NumberLines } from './number-lines.ts'
import { PhoneKeyboards } from './phone-keyboards.ts'
import { RowEnds } from './row-ends.ts'
import { SelectAll } from './select-all.ts'
import { tableExtensions } from './tables.ts'
import { TextEdges } from './text-edges.ts'
import { TextInCells } from './text-in-cells.ts'
import { ReadableTextStyle } from './text-style.ts'

/** If there is nothing to redo, Tiptap would handle the same keys as undo. */
const Redo = Extension.create({
  name: 'redoKeys',
  addKeyboardShortcuts: () => ({ 'Shift-Mod-z': ({ editor }) => editor.commands.redo() || true }),
})

/** Tab indents the items of lists. If it can't, it must not leave the text, where the next words would be lost. */
const ListTab = Extension.create({
  name: 'listTab',
  // Lists and tables handle the key first.
  priority: 1,
  addKeyboardShortcuts: () => ({ Tab: ({ editor }) => editor.isActive('listItem') }),
})

/**
 * Tiptap reads typed and pasted text as Markdown, which would remove the stars from "10 * 20 * 30 cm". Only lists that
 * are typed and links that are pasted are recognized.
 */
export const EDITOR_RULES = { enableInputRules: ['bulletList', 'orderedList'], enablePasteRules: ['link'] }

/** The Tiptap extensions for the formatting that a message may contain. */
export function editorExtensions(previews: ImagePreviewRegistry): Extensions {
  return [
    StarterKit.configure({
      heading: { levels: [2, 3] },
      bulletList: false,
      orderedList: false,
      listKeymap: false,
      gapcursor: false,
      dropcursor: { color: 'var(--accent)', width: 2 },
      link: {
        openOnClick: false,
        autolink: false,
        linkOnPaste: false,
        isAllowedUri: isAllowedComposerLink,
        HTMLAttributes: { target: null, rel: null, class: null },
      },
    }),
    AddressLinks,
    BulletedList,
    NumberedList,
    ListKeys,
    TextStyleKit.configure({ textStyle: false, lineHeight: false }),
    ReadableTextStyle,
    LineAlignment,
    LineFormats,
    ...tableExtensions,
    CaretAtImages,
    ChosenFormat,
    Clipboard,
    ColumnBorders,
    ColumnKeys,
    CopyMarker.configure({ previews }),
    DividedLists,
    EnterAfterAccent,
    ImageLines,
    InlineImage.configure({ previews }),
    TextEdges,
    LineKeys,
    ListTab,
    LostCaret,
    NumberLines,
    PhoneKeyboards,
    Redo,
    RowEnds,
    SelectAll,
    TextInCells,
  ]
}
