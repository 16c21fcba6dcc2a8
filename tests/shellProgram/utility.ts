import { connectToParent } from '#shell';

const parent = connectToParent();
parent.on('message', ({ data, ports: [port] }) => {
  parent.postMessage(data);
  port?.on('message', (event) => port.postMessage(event.data));
  port?.start();
});
