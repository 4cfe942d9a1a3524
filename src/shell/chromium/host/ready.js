host.isReady = true;
