import { readLanAddresses } from './lanAddresses';

/** A service as the local network finds it by DNS-SD. */
export interface AnnouncedService {
  readonly name: string;
  readonly type: string;
  readonly port: number;
  readonly txt: Readonly<Record<string, string>>;
}

export interface AnnouncementEvents {
  /** The service can be found, under this full name, which may change when somebody else has it already. */
  onUp(fqdn: string): void;
  onError(error: unknown): void;
}

/** Returns the way to withdraw the service again, which takes until the network has been told. */
export type AnnounceService = (service: AnnouncedService, events: AnnouncementEvents) => () => Promise<void>;

/** Loaded when it is first needed: most people never announce anything. */
export const announceService: AnnounceService = (service, { onUp, onError }) => {
  const announced = import('@homebridge/ciao').then(({ getResponder }) => {
    // By itself it misses interfaces that the system lists as "name@other".
    const responder = getResponder({ interface: readLanAddresses().map(({ name }) => name) });
    // The server behind it listens to IPv4 alone.
    const published = responder.createService({ ...service, disabledIpv6: true });
    const tellName = () => onUp(published.getFQDN());
    published.advertise().then(() => {
      tellName();
      published.on('name-change', tellName);
    }, onError);
    return { responder, published };
  });
  announced.catch(onError);

  return async () => {
    const { responder, published } = await announced;
    await published.destroy();
    await responder.shutdown();
  };
};
