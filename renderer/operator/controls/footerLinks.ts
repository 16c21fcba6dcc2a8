import { MAKER_ADDRESSES, OUTSIDE_ADDRESSES } from '#shared';

/** A word that leads out of the application, into the system's browser. */
interface FooterLink {
  readonly label: string;
  readonly address: string;
}

export const CONTROLS_FOOTER_LINKS: readonly FooterLink[] = [
  { label: 'Docs', address: `${MAKER_ADDRESSES.site}/docs` },
  { label: 'Source', address: OUTSIDE_ADDRESSES.sourceCode },
];

export const CONTROLS_SOCIAL_LINKS: readonly (FooterLink & { readonly service: 'x' | 'instagram' })[] = [
  { label: 'X', service: 'x', address: OUTSIDE_ADDRESSES.x },
  { label: 'Instagram', service: 'instagram', address: OUTSIDE_ADDRESSES.instagram },
];
