import { expect, test } from 'vitest';
import { effectiveViewAs, type PreviewAudience, previewFields, previewViewer, type ViewAs } from './view-as.ts';

const access = { roles: ['staff', 'reader', 'boss'].map(id => ({ id, label: id })), defaultRoles: ['reader'] };
const web: PreviewAudience = { access, isWebApp: true, isOwnApp: true, isPublic: true, ownerRoles: ['boss'] };
const all = ['staff', 'reader', 'boss'];
const author = { isOwner: true, roles: ['boss', 'reader'] };
const self = { previewSelf: { ownerRoles: ['boss'] } };

test.each<[string, ViewAs, Partial<PreviewAudience>, object, object]>([
  ['the author of a web app', '', {}, author, self],
  ['an author without chosen roles', '', { ownerRoles: null }, { roles: all }, { previewSelf: { ownerRoles: null } }],
  ['the author of a desktop app', '', { isWebApp: false }, { isOwner: true, roles: all }, {}],
  ["the user of someone else's app", '', { isOwnApp: false }, { isOwner: false, roles: all }, {}],
  ['a role', 'role:staff', {}, { isOwner: false, roles: ['staff', 'reader'] }, { previewAs: { roles: ['staff'] } }],
  ['a member without roles', 'none', {}, { isOwner: false, roles: ['reader'] }, { previewAs: { roles: [] } }],
  ['a guest', 'guest', {}, { kind: 'guest', id: null, roles: [] }, { previewAs: 'guest' }],
  ['the author, once the app is private', 'guest', { isPublic: false }, author, self],
  ['the author, since desktop apps have no guests', 'guest', { isWebApp: false }, { kind: 'user' }, {}],
  ['the author, once the role is gone', 'role:clerk', {}, author, self],
  ['the author, once no roles are declared', 'none', { access: undefined }, { isOwner: true, roles: [] }, self],
])('the preview runs as %s', (_, choice, changes, viewer, fields) => {
  const audience = { ...web, ...changes };
  const viewAs = effectiveViewAs(choice, audience);
  const user = { id: 'u', name: 'ada', avatar: null };
  expect(previewViewer(viewAs, audience, user)).toMatchObject({ name: viewAs === 'guest' ? null : 'ada', ...viewer });
  expect(previewFields(viewAs, audience)).toEqual(fields);
});
