import { expect, test } from 'vitest'
import { richAttributes, richColor, richStyle } from './rich-text.ts'

test.each([
  ['#ABC', '#aabbcc'],
  [' #A1b2C3 ', '#a1b2c3'],
  ['rgb( 255 , 0,10 )', '#ff000a'],
  ['rgb(256,0,0)', undefined],
  ['rgba(1,2,3,1)', undefined],
  ['red', undefined],
  ['#11223344', undefined],
  [undefined, undefined],
])('the color %j becomes %j', (value, color) => {
  expect(richColor(value)).toBe(color)
})

test.each([
  ['span', 'COLOR: #000; color:#FFF; font-size:48px; color:red', 'color: #ffffff; font-size: 48px'],
  ['span', 'font-size:49px; font-size:9px; position:fixed; background:url(x)', ''],
  ['span', 'font-family:"Georgia"; text-align:center; width:100px', 'font-family: georgia; text-align: center'],
  ['td', 'width:100px; min-width:24px; width:0%; padding:0 4px 0 4px', 'width: 100px; padding: 0 4px 0 4px'],
  [
    'td',
    'padding:0px 10px; border:1px solid #F00; border-collapse:separate',
    'padding: 0 10px; border: 1px solid #ff0000',
  ],
  ['table', 'width:100%; vertical-align:top; constructor:x', 'width: 100%; vertical-align: top'],
  ['span', `color:#fff;${' '.repeat(2038)}`, ''],
])('the style of a %s, %j, becomes %j', (tag, style, result) => {
  expect(richStyle(style, tag)).toBe(result)
})

test.each([
  ['td', { colspan: '003', colwidth: '30,40,50', onclick: 'x' }, { colspan: '3', colwidth: '30,40,50' }],
  ['td', { colspan: '21', colwidth: '30,40' }, {}],
  ['th', { colwidth: '25', rowspan: '0' }, { colwidth: '25' }],
  ['col', { span: '2', style: 'width:25px' }, { style: 'width: 25px', span: '2' }],
  ['ol', { start: '3', type: 'a' }, { start: '3', type: 'a' }],
  ['ol', { type: 'disc' }, {}],
  ['img', { src: 'cid:a', style: 'color:#fff', alt: '' }, { src: 'cid:a', alt: '' }],
  ['p', { href: 'https://tavro.test', start: '1' }, {}],
])('the attributes of a %s, %j, become %j', (tag, attributes, result) => {
  expect(richAttributes(tag, attributes)).toEqual(result)
})
