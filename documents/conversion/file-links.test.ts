import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { withoutFileLinks } from './file-links.ts';

const secret = 'file:///home/ana/tajna.png';
const photo = 'data:image/png;base64,iVBORw0KGgo=';

test.each([
  ['a picture in the document', 'content.xml', `<a xlink:href="${secret}"/>`, '<a xlink:href=""/>'],
  [
    'a drawing’s own pictures',
    'media/1.svg',
    `<svg><image href='${secret}'/></svg>`,
    '<svg><image href=""/></svg>'
  ],
  [
    'a drawing in a drawing',
    'media/1.png',
    '<svg><image href="data:image/svg+xml;base64,PHN2Zz4="/></svg>',
    '<svg><image href=""/></svg>'
  ],
  [
    'a link in other letters',
    'content.xml',
    `<!DOCTYPE a [<!ENTITY b '<a &#104;ref="${secret}"/>'>]><a>&b;</a>`,
    ''
  ],
  ['a photo within the drawing stays', 'media/1.svg', `<svg><image href="${photo}"/></svg>`, undefined],
  [
    'the web and other parts stay',
    'content.xml',
    '<a href="https://a.rs"/><a href="Pictures/1.png"/>',
    undefined
  ]
])('%s', (_case, name, text, cleaned) => {
  const parts = unzipSync(withoutFileLinks(zipSync({ [name]: strToU8(text) }))!);
  expect(strFromU8(parts[name]!)).toBe(cleaned ?? text);
});

const endless = Buffer.from(zipSync({ big: strToU8('0') }));
endless.writeUInt32LE(501e6, endless.indexOf('PK\x01\x02') + 24);

test.each([
  ['a page that is called a document', strToU8(`<body background="${secret}">`)],
  ['a package that unpacks to too much', endless]
])('%s is given to no program', (_case, file) => expect(withoutFileLinks(file)).toBeUndefined());
